// Where the two bytes that begin a text in UTF-16 stood.
const MARK = '\ufffd\ufffd'

/** A text as it reads without the zeros in it, which would keep us from finding anything there; one in UTF-16 is full of them. */
export const withoutZeros = (text: string): string =>
  text.includes('\0') ? text.replaceAll('\0', '').replace(MARK, '') : text
