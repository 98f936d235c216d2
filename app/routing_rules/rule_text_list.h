// Hundreds of thousands of rule texts in one block of UTF-8, which takes little more than their characters
// and is shared by all copies.
#pragma once

#include <QByteArray>
#include <QStringList>
#include <string_view>

namespace vossik {

class RuleTextList {
public:
    class iterator;
    using const_iterator = iterator;
    using value_type = std::string_view;

    RuleTextList() = default;
    RuleTextList(const QStringList& texts) {
        for (const QString& text : texts)
            push_back(text.toUtf8());
    }
    RuleTextList(std::initializer_list<QString> texts)
        : RuleTextList(QStringList(texts)) {}

    bool operator==(const RuleTextList&) const = default;

    qsizetype size() const { return m_size; }
    bool isEmpty() const { return m_size == 0; }
    inline iterator begin() const;
    inline iterator end() const;

    // Takes valid UTF-8 only.
    void push_back(QByteArrayView text) {
        m_block.append(text).append(textEnd);
        ++m_size;
    }
    // Gives back the memory that is kept for more texts.
    void squeeze() { m_block.squeeze(); }

    friend RuleTextList operator+(RuleTextList first, const RuleTextList& second) {
        first.m_block += second.m_block;
        first.m_size += second.m_size;
        return first;
    }

private:
    static constexpr char textEnd = '\xFF'; // never part of UTF-8

    QByteArray m_block; // each text with its end
    qsizetype m_size = 0;
};

class RuleTextList::iterator {
public:
    using iterator_category = std::input_iterator_tag;
    using value_type = std::string_view;
    using difference_type = std::ptrdiff_t;
    using pointer = const std::string_view*;
    using reference = std::string_view;

    iterator() = default;
    explicit iterator(std::string_view rest)
        : m_rest(rest) {}

    std::string_view operator*() const { return m_rest.substr(0, m_rest.find(textEnd)); }
    iterator& operator++() {
        m_rest.remove_prefix(m_rest.find(textEnd) + 1);
        return *this;
    }
    iterator operator++(int) {
        const iterator before = *this;
        ++*this;
        return before;
    }
    bool operator==(const iterator& other) const { return m_rest.size() == other.m_rest.size(); }

private:
    std::string_view m_rest;
};

RuleTextList::iterator RuleTextList::begin() const {
    return iterator({m_block.constData(), std::size_t(m_block.size())});
}

RuleTextList::iterator RuleTextList::end() const {
    return {};
}

} // namespace vossik
