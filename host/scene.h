#pragma once

#include "host/api/mfn.h"
#include "host/api/mmath.h"
#include "host/dagpath.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

/// The scene that the host works on: nodes with typed attributes, connected through plugs.
///
/// Script commands and the plug-in interface are two views on it. There is one scene, GetScene().
namespace tavo {

class Node;
class Plug;
struct NodeType;

/// Anything that the plug-in interface can hand out: nodes, attributes, components, geometry, curves.
class Object : public std::enable_shared_from_this<Object> {
public:
    virtual ~Object() = default;
    /// The exact kind, an MFn::Type.
    virtual int GetKind() const = 0;
    /// The whole content in one line, for the scene's text.
    virtual std::string Describe() const { return {}; }
};

/// Whether a kind is the other one or built on it.
bool IsKindOf(int kind, int base);

/// Numbers of every type, truth values included, are doubles.
using Value = std::variant<double, std::string, MMatrix, std::shared_ptr<Object>>;

/// One attribute of a node type, or one that was added to a node.
struct Attribute : Object {
    /// The first ones are numbered as the plug-in interface numbers numeric types.
    enum Type {
        Bool = 1,
        Byte = 2,
        Char = 3,
        Short = 4,
        Int = 7,
        Float = 10,
        Float2 = 11,
        Float3 = 12,
        Double = 13,
        Double3 = 15,
        Angle = 100,
        Distance,
        Time,
        Enum,
        Text,
        Matrix,
        Message,
        Data,
        Compound,
    };

    std::string name;
    std::string shortName;
    Type type = Double;
    bool isArray = false;
    Value defaultValue = 0.0;
    std::optional<double> minimum, maximum, softMinimum, softMaximum;
    std::vector<std::pair<int, std::string>> fields;

    bool isHidden = false;
    bool isKeyable = false;
    bool isConnectable = true;
    bool isStorable = true;
    bool isInternal = false;
    bool isColor = false;
    /// Added to one node, not part of its type.
    bool isDynamic = false;
    /// Part of a node type: all nodes of the type share it, and nobody changes it.
    bool isFixed = false;
    /// Worked out by its node instead of stored.
    bool isComputed = false;

    std::weak_ptr<Attribute> parent;
    std::vector<std::shared_ptr<Attribute>> children;

    int GetKind() const override;
    bool IsNumber() const { return type <= Enum && type != Float2 && type != Float3 && type != Double3; }
    /// Angles, distances and times are kept in radians, centimetres and seconds.
    bool IsCalled(std::string_view text) const { return name == text || shortName == text; }
};

/// Where a value lives: an attribute of a node, an element of an array, a child of a compound.
/// It belongs to its node and lasts as long.
class Plug {
public:
    Plug(Node& node, const Attribute& attribute, Plug* parent, int index);
    ~Plug();
    Plug(const Plug&) = delete;

    Node& GetNode() const { return mNode; }
    const Attribute& GetAttribute() const { return mAttribute; }
    /// The compound that holds a child, the array that holds an element; null at the top.
    Plug* GetParent() const { return mParent; }
    /// The logical index of an array's element, else -1.
    int GetIndex() const { return mIndex; }
    /// An array as a whole, which has elements and no value.
    bool IsArray() const { return mAttribute.isArray && mIndex < 0; }
    /// "target[0].targetWeight", without the node; an element with a name of its own goes by it, unless
    /// aliases are off.
    std::string GetName(bool shortNames = false, bool useAliases = true) const;
    /// The name that an element of an array goes by, beside its index; empty when it has none.
    std::string alias;

    std::size_t GetChildCount() const;
    Plug& GetChild(std::size_t index);
    /// The child with that long or short name, or null.
    Plug* FindChild(std::string_view name);

    /// The place of an element. A missing one can be asked, but counts as an element only once something is
    /// stored in it or connected to it, or the host adds it with Count().
    Plug& GetElement(int index);
    void Count();
    /// Null when the element does not count.
    Plug* FindElement(int index) const;
    std::size_t GetElementCount() const { return mArray ? mArray->count : 0; }
    /// The element that so many others stand before; null behind the last.
    Plug* FindElementAt(std::size_t place) const;
    /// The element with that alias, or null.
    Plug* FindNamedElement(std::string_view alias) const;
    /// The logical indices of the elements that count, in rising order.
    std::vector<int> GetIndices() const;
    int GetFreeIndex() const;
    void RemoveElement(int index);

    /// What the plug is worth at the current time: the value of whatever drives it, or what its node
    /// computes, or else the value stored here.
    Value GetValue();
    double GetNumber();
    std::string GetText();
    MMatrix GetMatrix();
    std::shared_ptr<Object> GetObject();
    /// Child values of a compound of three, or three zeros.
    MVector GetVector();

    /// Stores a value, as the attribute's type rounds it. False when the plug is locked, driven or of another
    /// type.
    bool SetValue(const Value& value);
    bool SetVector(const MVector& value);
    /// Stores without asking for locks and drivers.
    void Store(const Value& value);
    Value GetStored() const;

    /// The plug that drives this one, or null; a driven compound drives its children.
    Plug* GetSource() const { return mSource; }
    /// The source of this plug or of the compound above it.
    Plug* FindDriver();
    /// Whether the driver decides the value. An animation curve without keys leaves it alone.
    bool IsDriven();
    const std::vector<Plug*>& GetDestinations() const { return mDestinations; }
    bool IsConnected() const { return mSource || !mDestinations.empty(); }

    /// A locked compound locks its children.
    bool IsLocked() const;
    bool isLocked = false;
    bool isKeyable;

    /// Calls visit on this plug and on every one below it that exists already and counts.
    template <typename Visit> void ForEach(Visit visit) {
        visit(*this);
        for (auto& child : mChildren)
            if (child)
                child->ForEach(visit);
        if (mArray)
            for (auto& element : mArray->elements)
                if (element.second->mCounts)
                    element.second->ForEach(visit);
    }

private:
    friend class Scene;

    /// Stores a value and tells nobody.
    void Keep(const Value& value);
    Value Compute();
    /// To be called when the value is another than before, or will be one at another time.
    void TellChange();
    bool CanChangeGeometry() const;

    Node& mNode;
    const Attribute& mAttribute;
    Plug* mParent;
    int mIndex;
    /// A scene has millions of plugs, and nearly all hold numbers or their defaults: what only some need has
    /// its own room. Null stands for the attribute's default.
    std::variant<double, std::unique_ptr<Value>> mValue;
    bool mIsComputing = false;
    bool mCounts = false;
    /// Geometry that the node worked out, good until something changes that geometry can depend on.
    struct Cache {
        std::shared_ptr<Object> geometry;
        unsigned stamp;
        double time;
    };
    std::unique_ptr<Cache> mCache;
    std::vector<std::unique_ptr<Plug>> mChildren;
    struct Array {
        std::map<int, std::unique_ptr<Plug>> elements;
        /// The same from index 0 up to the first gap, since most arrays are long and without gaps.
        std::vector<Plug*> first;
        std::size_t count = 0;
    };
    /// Null unless IsArray().
    std::unique_ptr<Array> mArray;
    Plug* mSource = nullptr;
    std::vector<Plug*> mDestinations;
};

/// Orders nodes by the time at which they were made.
struct ByAge {
    bool operator()(const Node* a, const Node* b) const;
    bool operator()(const std::shared_ptr<Node>& a, const std::shared_ptr<Node>& b) const {
        return (*this)(a.get(), b.get());
    }
};

/// A node. Whoever keeps a deleted one by its shared pointer finds it empty-handed but whole.
class Node : public Object {
public:
    Node(const NodeType& type, const std::string& name);

    const NodeType& GetType() const { return mType; }
    int GetKind() const override;
    bool Is(int kind) const { return IsKindOf(GetKind(), kind); }
    /// With its namespace: "part:wheel".
    const std::string& GetName() const { return mName; }
    /// False after the scene let go of it.
    bool IsAlive() const { return mIsAlive; }

    /// A node in the hierarchy has one parent, or one for each of its instances; the world node has none.
    const std::vector<Node*>& GetParents() const { return mParents; }
    const std::vector<Node*>& GetChildren() const { return mChildren; }
    /// The first child that is a shape and not auxiliary (there only to serve a deformer), or null.
    Node* GetShape() const;
    /// Null when no child has that name; no two children share one.
    Node* FindChild(std::string_view name) const;

    const std::vector<std::shared_ptr<Attribute>>& GetAttributes() const { return mAttributes; }
    /// By long or short name, children of compounds included. Null when there is none.
    std::shared_ptr<Attribute> FindAttribute(std::string_view name) const;
    /// False when one of its names is taken or unfit (letters, digits and "_", no digit in front).
    bool AddAttribute(const std::shared_ptr<Attribute>& attribute);
    /// Whether the node has an attribute that goes by one of the names of this one or its children.
    bool HasNameOf(const Attribute& attribute) const;

    /// "translateX", "tx", "target[2].targetWeight", or the name of an element. Null when there is no such
    /// plug.
    Plug* FindPlug(std::string_view name);
    /// The plug of a top attribute.
    Plug& GetPlug(const Attribute& attribute);
    /// The plug of an attribute that the node's type is known to have.
    Plug& operator[](std::string_view name);

    /// The sets that hold the node or parts of it; kept by what changes their members.
    std::set<Node*, ByAge> sets;

    /// The world matrix through first parents, as GetWorldMatrix() worked it out last.
    struct Place {
        bool isKnown = false;
        double time = 0;
        MMatrix matrix;
    };
    Place place;

    /// Calls visit on every plug that exists already and counts.
    template <typename Visit> void ForEachPlug(Visit visit) {
        for (auto& attribute : mAttributes) {
            const auto found = mPlugs.find(attribute.get());
            if (found != mPlugs.end())
                found->second->ForEach(visit);
        }
    }

private:
    friend class Scene;

    friend struct ByAge;

    const NodeType& mType;
    const unsigned long mNumber;
    std::string mName;
    bool mIsAlive = true;
    std::vector<Node*> mParents;
    std::vector<Node*> mChildren;
    std::map<std::string, Node*, std::less<>> mChildNames;
    std::vector<std::shared_ptr<Attribute>> mAttributes;
    std::map<const Attribute*, std::unique_ptr<Plug>> mPlugs;
};

/// Points of a mesh (index, 0), polygons (index, 0), or points of a surface (u, v).
struct Component : Object {
    using Element = std::pair<int, int>;

    explicit Component(int kind) : kind(kind) {}

    int kind;
    std::vector<Element> elements;

    int GetKind() const override { return kind; }
    std::string Describe() const override;
};

/// A node, or with a component a part of its shape. The path is empty outside the hierarchy.
struct Item {
    std::shared_ptr<Node> node;
    DagPath path;
    std::shared_ptr<Component> component;
};

/// "box", "|group|box", "box.vtx[3:5]", "surface.cv[1][2]", "box.f[0]"
std::string GetItemName(const Item& item);

/// Nodes and parts of shapes, each once, in the order in which they came. The parts of a shape are one item
/// for each kind of part. Adding, finding and removing take the same time however long the list is.
class ItemList {
public:
    /// False when the list had it all.
    bool Add(const Item& item);
    /// Takes out a whole node, or the elements told. False when the list had none of it.
    bool Remove(const Item& item);
    /// Takes out what the list has of the item, and adds the rest.
    void Toggle(const Item& item);
    /// Takes out a node and all its parts.
    void Forget(const Node& node);
    void clear();

    /// Whether the node or a part of it is listed.
    bool Mentions(const Node& node) const { return mPlaces.count(&node) != 0; }
    /// Whether the node is listed as a whole.
    bool Has(const Node& node) const;
    /// The items that speak of the node or of its parts; good until the list changes.
    std::vector<const Item*> Find(const Node& node) const;

    const std::vector<Item>& Get() const;
    auto begin() const { return Get().begin(); }
    auto end() const { return Get().end(); }
    std::size_t size() const { return Get().size(); }
    bool empty() const { return Get().empty(); }
    const Item& operator[](std::size_t index) const { return Get()[index]; }
    const Item& front() const { return Get().front(); }

private:
    struct Hash {
        std::size_t operator()(const Component::Element& e) const {
            return std::size_t(e.first) * 2654435761u ^ std::size_t(e.second);
        }
    };
    using Places = std::unordered_map<Component::Element, std::size_t, Hash>;

    std::size_t FindPlace(const Item& item) const;
    void Drop(std::size_t place);
    void CloseGaps(std::size_t place) const;
    void CloseGaps() const;

    // What is removed leaves a gap, which closes when the list is read.
    mutable std::vector<Item> mItems;
    /// Where the elements of each item stand in its component.
    mutable std::vector<Places> mElements;
    mutable std::unordered_multimap<const Node*, std::size_t> mPlaces;
    mutable bool mHasGaps = false;
};

/// The members of a set.
struct Members : Object {
    ItemList items;

    int GetKind() const override { return MFn::kGeneric; }
    std::string Describe() const override;
};

/// Those that a set holds.
const ItemList& GetMembers(Node& set);

/// Units of the user interface, numbered as the plug-in interface numbers them.
struct Units {
    int time = 6;
    int angle = 2;
    int distance = 6;
};

class Scene {
public:
    Scene();
    ~Scene();

    /// Back to the default nodes: cameras, shader list, shading group, solvers. Units and up axis stay.
    void Clear();

    Node& GetWorld() const { return *mWorld; }
    /// In the order of their creation; the world node is the first.
    const std::set<std::shared_ptr<Node>, ByAge>& GetNodes() const { return mNodes; }

    /// Null for an unknown type. A node of the hierarchy without a parent lands under the world. Without a
    /// name it is called after its type, as MakeName() tells.
    Node* CreateNode(std::string_view type, const std::string& name = "", Node* parent = nullptr);
    /// A default name: the word with a number that is new to the whole scene and is not given again.
    std::string MakeName(const std::string& word);
    /// Deletes it with all below it, their connections and their places in sets. What fed a deformer goes on
    /// to what the deformer fed. The world node stays.
    void Delete(Node& node);
    /// Gives it a name that nobody beside it has, in the current namespace: text up to the last ":" is
    /// dropped.
    void Rename(Node& node, const std::string& name);
    /// Whether a node of that name would clash with this one's place.
    bool IsNameTaken(const std::string& name, const Node& node) const;
    /// Moves it under one parent. False for the world, a node below the node itself, or outside the
    /// hierarchy.
    bool SetParent(Node& node, Node& parent);
    /// Shows a node under one more parent, too.
    bool AddInstance(Node& node, Node& parent);
    /// Whether any node has more than one parent.
    bool HasInstances() const { return mInstanceCount > 0; }

    /// By name, partial path or full path. Null when there is none, and when several nodes go by it.
    Node* Find(std::string_view name) const;
    /// The nodes that go by a name, partial path or full path; the search ends when there are that many.
    std::vector<Node*> FindAll(std::string_view name, std::size_t most) const;
    /// By path name, keeping the instance that it tells.
    DagPath FindPath(std::string_view name) const;
    /// Also parts of a shape, as GetItemName() writes them; "[*]" takes all. Nothing when something is
    /// missing.
    std::optional<Item> FindItem(std::string_view text) const;
    /// "node.attribute"; a transform also answers for the attributes of its shape.
    Plug* FindPlug(std::string_view name) const;

    /// False when the destination is locked, driven already, or the plugs do not fit. Force replaces its
    /// driver.
    bool Connect(Plug& source, Plug& destination, bool force = false);
    bool Disconnect(Plug& source, Plug& destination);
    /// Cuts every connection of the plug and of those below it.
    void DisconnectAll(Plug& plug);

    /// Namespaces are written without a leading ":"; the root is "". A relative name counts from the current
    /// one.
    bool AddNamespace(const std::string& name);
    bool SetNamespace(const std::string& name);
    const std::string& GetNamespace() const { return mNamespace; }
    /// Those directly under the current one.
    std::vector<std::string> GetNamespaces() const;

    ItemList selection;

    /// In seconds.
    double currentTime = 0;
    double minTime = 0;
    double maxTime = 2;

    Units units;
    char upAxis = 'y';
    double jointDisplayScale = 1;

    /// The scene as text: every node with whatever differs from its type's defaults, connections, selection,
    /// time and units. Two scenes with the same text are the same.
    std::string Write() const;

private:
    void MakeDefaultNodes();
    void DeleteOne(Node& node);
    void Hang(Node& node, Node& parent);
    void Unhang(Node& node, Node& parent);
    std::string MakeUnique(const std::string& name, const Node& node);
    void SetName(Node& node, const std::string& name);
    void ForgetName(Node& node);
    std::string Resolve(const std::string& space) const;

    std::set<std::shared_ptr<Node>, ByAge> mNodes;
    std::map<std::string, std::set<Node*, ByAge>, std::less<>> mNames;
    /// By parent and word: the number last given to tell a node from those beside it.
    std::map<std::pair<const Node*, std::string>, unsigned long> mLastNumbers;
    /// By word: the number of the last default name.
    std::map<std::string, unsigned long> mDefaultNumbers;
    Node* mWorld = nullptr;
    /// The parents that nodes have beside their first ones.
    std::size_t mInstanceCount = 0;
    std::set<std::string> mNamespaces;
    std::string mNamespace;
};

Scene& GetScene();

} // namespace tavo
