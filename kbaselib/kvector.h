#pragma once

#include "kbaselib/kgematrix.h"
#include "kbaselib/knamespaces.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <functional>
#include <type_traits>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KgeRVector;
using ozaplugins_200602_KBaselib::KgeSVector;
using ozaplugins_200602_KBaselib::KgeTVector;
using ozaplugins_200602_KBaselib::KgeVector;

/// What vectors and quaternions share: their doubles, and arithmetic component by component.
///
/// Every component takes part, the fourth included; * and / are neither a dot nor a cross product nor the
/// product of quaternions. Indexes are not tested.
template <typename T, int Count> class KOzaComponents {
public:
    double& operator[](std::ptrdiff_t index) { return mComponents[index]; }
    const double& operator[](std::ptrdiff_t index) const { return mComponents[index]; }
    double GetAt(int index) const { return mComponents[index]; }
    void SetAt(int index, double value) { mComponents[index] = value; }

    K_PASSED_AS(double, mComponents)

    T& operator+=(const T& other) { return Apply(other, std::plus()); }
    T& operator-=(const T& other) { return Apply(other, std::minus()); }
    T& operator*=(const T& other) { return Apply(other, std::multiplies()); }
    T& operator/=(const T& other) { return Apply(other, std::divides()); }

    T operator+(const T& other) const { return Copy() += other; }
    T operator-(const T& other) const { return Copy() -= other; }
    T operator*(const T& other) const { return Copy() *= other; }
    T operator/(const T& other) const { return Copy() /= other; }

    T& operator+=(double number) { return *this += Repeat(number); }
    T& operator-=(double number) { return *this -= Repeat(number); }
    T& operator*=(double number) { return *this *= Repeat(number); }
    T& operator/=(double number) { return *this /= Repeat(number); }

    T operator+(double number) const { return Copy() += number; }
    T operator-(double number) const { return Copy() -= number; }
    T operator*(double number) const { return Copy() *= number; }
    T operator/(double number) const { return Copy() /= number; }
    T operator-() const { return Copy() *= -1.0; }

protected:
    double mComponents[Count] = {};

private:
    T Copy() const { return static_cast<const T&>(*this); }

    static T Repeat(double number) {
        T repeated;
        std::fill_n(repeated.mComponents, Count, number);
        return repeated;
    }

    template <typename Operation> T& Apply(const T& other, Operation operation) {
        std::transform(mComponents, mComponents + Count, other.mComponents, mComponents, operation);
        return static_cast<T&>(*this);
    }
};

/// A point, direction, translation, Euler rotation in degrees, scaling or colour: x, y, z and w.
///
/// Geometric operations and comparison leave w aside. A new vector is (0, 0, 0, 0). It converts to and from
/// the vectors of kgematrix.h; where those have three components, w is 0.
class KOzaVector4 : public KOzaComponents<KOzaVector4, 4> {
public:
    KOzaVector4() = default;
    KOzaVector4(double x, double y, double z, double w) { Set(x, y, z, w); }

    /// Copies the four doubles of an array.
    template <typename T>
    requires std::same_as < std::remove_const_t<T>,
    double > KOzaVector4(T* values) { std::copy_n(values, 4, mComponents); }

    KOzaVector4(const double (&values)[3]) = delete;

    template <KgeVector T> KOzaVector4(const T& vector) {
        std::copy_n(vector.GetDoubles(), sizeof(T) / sizeof(double), mComponents);
    }
    operator KgeTVector() const { return As<KgeTVector>(); }
    operator KgeRVector() const { return As<KgeRVector>(); }
    operator KgeSVector() const { return As<KgeSVector>(); }

    void Set(double x, double y, double z, double w);

    double DotProduct(const KOzaVector4& other) const;

    /// The result's w is 1.
    KOzaVector4 CrossProduct(const KOzaVector4& other) const;

    double Length() const { return std::sqrt(SquareLength()); }
    double SquareLength() const { return DotProduct(*this); }
    double Distance(const KOzaVector4& other) const { return (*this - other).Length(); }

    /// A vector of length 0 stays as it is.
    void Normalize();

    /// Equal when x, y and z are no further apart than 1e-6.
    bool operator==(const KOzaVector4& other) const;
    template <KgeVector T> bool operator==(const T& other) const { return *this == KOzaVector4(other); }

    /// The XYZ angles that turn the direction from origin to first onto that from origin to second; w stays
    /// as it was. Returns true.
    static bool AxisAlignmentInEulerAngle(KOzaVector4 origin, KOzaVector4 first, KOzaVector4 second,
                                          KOzaVector4& angles);

private:
    template <KgeVector T> T As() const {
        T vector;
        std::copy_n(mComponents, sizeof(T) / sizeof(double), vector.GetDoubles());
        return vector;
    }
};

/// A texture coordinate or another pair of doubles. Comparison is exact.
class KOzaVector2 : public KOzaComponents<KOzaVector2, 2> {
public:
    KOzaVector2() = default;
    KOzaVector2(double x, double y) { Set(x, y); }

    void Set(double x, double y);

    double DotProduct(const KOzaVector2& other) const;
    double Length() const { return std::sqrt(SquareLength()); }
    double SquareLength() const { return DotProduct(*this); }
    double Distance(const KOzaVector2& other) const { return (*this - other).Length(); }

    /// A vector of length 0 stays as it is.
    void Normalize();

    bool operator==(const KOzaVector2& other) const;
};

inline void KOzaVector4::Set(double x, double y, double z, double w) {
    mComponents[0] = x;
    mComponents[1] = y;
    mComponents[2] = z;
    mComponents[3] = w;
}

inline double KOzaVector4::DotProduct(const KOzaVector4& other) const {
    return mComponents[0] * other[0] + mComponents[1] * other[1] + mComponents[2] * other[2];
}

inline void KOzaVector2::Set(double x, double y) {
    mComponents[0] = x;
    mComponents[1] = y;
}

inline double KOzaVector2::DotProduct(const KOzaVector2& other) const {
    return mComponents[0] * other[0] + mComponents[1] * other[1];
}

} // namespace ozaplugins_200602
