/** A failure that the person can mend: the message says all they need, and no trace is printed below it. */
export class Refusal extends Error {}
