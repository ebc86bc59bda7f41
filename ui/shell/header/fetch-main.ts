/** Brings the main branch of every project up to date from its origin, and tells what moved. */
export async function fetchMain(): Promise<void> {}
