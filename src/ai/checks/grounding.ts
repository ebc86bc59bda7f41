const SPAN = /`([^`]+)`/g

/** Whether all that the text names in backticks is in what the model was shown. */
export const isGrounded = (text: string, shown: string): boolean =>
  [...text.matchAll(SPAN)].every(([, span]) => occurs(span!, shown))

/** The text with backticks only around what the model was shown; the other words stay. */
export const withoutInvented = (text: string, shown: string): string =>
  text.replace(SPAN, (all, span) => (occurs(span, shown) ? all : span))

/** Of a call or an expression every name counts, but none of one or two letters. */
const occurs = (span: string, shown: string) =>
  (span.match(/[A-Za-z_$][\w$]{2,}/g) ?? []).every((name) => shown.includes(name))
