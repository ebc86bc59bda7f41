const SPAN = /`([^`]+)`/g

/** Whether the model was shown all names that the text has in backticks. */
export const isGrounded = (text: string, shown: string): boolean =>
  [...text.matchAll(SPAN)].every(([, span]) => occurs(span!, shown))

/** Removes the backticks around names that the model wasn't shown. */
export const withoutInvented = (text: string, shown: string): string =>
  text.replace(SPAN, (all, span) => (occurs(span, shown) ? all : span))

/** Compares each name in the span on its own, without those of one or two letters. */
const occurs = (span: string, shown: string) =>
  (span.match(/[A-Za-z_$][\w$]{2,}/g) ?? []).every((name) => shown.includes(name))
