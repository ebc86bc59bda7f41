/** The last part of a function's name: `Place` for the Go method `Service.Place`. */
export const memberName = (fn: string): string => fn.slice(fn.lastIndexOf('.') + 1)
