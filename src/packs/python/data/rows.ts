// Patterns for variables with a row. MODEL is a placeholder for the class of the model.
const VARIABLE = '(?<name>[a-z_]\\w*)'
const bind = (start: string, rhs: string) =>
  new RegExp(`^\\s*${start}\\s*(?:await\\s+)?${rhs.replace('MODEL', '(?:[a-z_]\\w*\\.)*\\b(?<model>[A-Z]\\w*)')}`)

/** `order: Order = await …` */
export const assigned = (rhs: string): RegExp => bind(`${VARIABLE}\\s*(?::[^=]*)?=`, rhs)

/** `for order in …` */
export const looped = (rhs: string): RegExp => bind(`(?:async\\s+)?for\\s+${VARIABLE}\\s+in\\b`, rhs)

/** `order: Order`, also as a parameter. */
export const typed = new RegExp(`\\b${VARIABLE}\\s*:\\s*(?<model>[A-Z]\\w*)\\s*(?=[,)=|]|$)`)
