// The byte order mark of UTF-16, after decoding it as UTF-8.
const MARK = '\ufffd\ufffd'

/** Zeros would prevent finding anything, and text in UTF-16 is full of them. */
export const withoutZeros = (text: string): string =>
  text.includes('\0') ? text.replaceAll('\0', '').replace(MARK, '') : text
