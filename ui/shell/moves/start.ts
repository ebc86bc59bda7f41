/** History, find, and the steps from file to file. */
export function startMoves(): void {}
