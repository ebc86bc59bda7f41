/** Returns `Place` for the Go method `Service.Place`. */
export const memberName = (fn: string): string => fn.slice(fn.lastIndexOf('.') + 1)
