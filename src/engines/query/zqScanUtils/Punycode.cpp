/*
 * Converts one host label between Unicode and the ASCII form that domain names use. Both
 * directions walk the non-ASCII characters in order of their code and keep the same running state:
 * code, position and bias. Each step must therefore adapt the bias alike, or the digits that
 * follow are read wrongly. All sums are 32-bit, and tests against limit come before the
 * multiplications and additions that could pass it.
 */
#include "zqScanUtils/Punycode.h"
#include <QList>

namespace zqScanUtils {
namespace {

constexpr quint32 base = 36, least = 1, most = 26, skew = 38, damp = 700, firstBias = 72, firstCode = 128;
constexpr quint32 limit = 0x7FFFFFFF;
constexpr qsizetype longestLabel = 63; // in the domain name system; the work grows with the square of the length

quint32 adapted(quint32 delta, quint32 count, bool first)
{
    // The first distance is mostly the jump from 128 to the label's script, so it is damped far
    // more than later ones.
    delta /= first ? damp : 2;
    delta += delta / count;
    quint32 k = 0;
    for (; delta > (base - least) * most / 2; k += base)
        delta /= base - least;
    return k + (base - least + 1) * delta / (delta + skew);
}

quint32 threshold(quint32 k, quint32 bias)
{
    // With the first bias of 72, k = 36 and 72 give 1 and k = 108 gives 26. The comparison also
    // keeps k - bias from wrapping below zero.
    return k <= bias ? least : std::min(k - bias, most);
}

QChar digit(quint32 value)
{
    return QChar(value < 26 ? u'a' + value : u'0' + value - 26);
}

quint32 valueOf(QChar digit)
{
    const char16_t c = digit.unicode();
    // Capitals count as small letters, digits as 26 to 35. Any other character gives base, which
    // no digit can have and which the decoder takes as an error.
    return c >= u'0' && c <= u'9' ? c - u'0' + 26u : (c | 32) >= u'a' && (c | 32) <= u'z' ? (c | 32u) - u'a' : base;
}

} // namespace

TPunycodeStatus PunycodeEncode(QStringView label, QString &ascii)
{
    if (label.size() > longestLabel || !label.isValidUtf16())
        return pcBadInput;
    const QList<uint> codes = label.toUcs4();
    QString out;
    for (const uint code : codes) {
        if (code < firstCode)
            out += QChar(code);
    }
    const quint32 basic = quint32(out.size());
    if (basic)
        out += u'-';

    quint32 next = firstCode, delta = 0, bias = firstBias;
    for (quint32 handled = basic; handled < quint32(codes.size()); ++next, ++delta) {
        uint smallest = limit;
        for (const uint code : codes)
            smallest = code >= next ? std::min(smallest, code) : smallest;
        if (smallest - next > (limit - delta) / (handled + 1))
            return pcOverflow;
        // For "bücher" five characters are done and "ü" is 252, so delta becomes (252 - 128) * 6 =
        // 744. The "b" before it adds 1, and 745 is written as "kva": the result is "bcher-kva".
        delta += (smallest - next) * (handled + 1);
        next = smallest;
        for (const uint code : codes) {
            delta += code < next;
            if (code != next)
                continue;
            quint32 rest = delta;
            for (quint32 k = base;; k += base) {
                const quint32 t = threshold(k, bias);
                if (rest < t)
                    break;
                out += digit(t + (rest - t) % (base - t));
                rest = (rest - t) / (base - t);
            }
            out += digit(rest);
            bias = adapted(delta, handled + 1, handled == basic);
            delta = 0;
            ++handled;
        }
    }
    ascii = out;
    return pcSuccess;
}

TPunycodeStatus PunycodeDecode(QStringView ascii, QString &label)
{
    if (ascii.size() > longestLabel)
        return pcBadInput;
    // The last "-" counts, since the plain characters may hold others. Without one there are no
    // plain characters and the digits start at once.
    const qsizetype mark = ascii.lastIndexOf(u'-');
    QList<uint> codes;
    for (const QChar c : ascii.first(std::max<qsizetype>(mark, 0))) {
        if (c.unicode() >= firstCode)
            return pcBadInput;
        codes += c.unicode();
    }
    quint32 code = firstCode, place = 0, bias = firstBias;
    for (qsizetype i = mark < 0 ? 0 : mark + 1; i < ascii.size(); ++place) {
        const quint32 before = place;
        quint32 weight = 1;
        for (quint32 k = base;; k += base) {
            // Text that ends in the middle of a number also gives base, and so is bad input.
            const quint32 value = i < ascii.size() ? valueOf(ascii[i++]) : base;
            if (value == base)
                return pcBadInput;
            if (value > (limit - place) / weight)
                return pcOverflow;
            place += value * weight;
            const quint32 t = threshold(k, bias);
            if (value < t)
                break;
            if (weight > limit / (base - t))
                return pcOverflow;
            weight *= base - t;
        }
        const quint32 count = quint32(codes.size()) + 1;
        // Place is at least 1 after each insertion and the loop's increment, so before is 0 for
        // the first number only.
        bias = adapted(place - before, count, before == 0);
        if (place / count > limit - code)
            return pcOverflow;
        // One number holds both code and position: 745 with count 6 gives 128 + 124 = 252, "ü",
        // and the remainder 1 puts it behind the "b".
        code += place / count;
        place %= count;
        if (code > QChar::LastValidCodePoint || QChar::isSurrogate(code))
            return pcBadInput;
        codes.insert(place, code);
    }
    label = QString::fromUcs4(reinterpret_cast<const char32_t *>(codes.constData()), codes.size());
    return pcSuccess;
}

} // namespace zqScanUtils
