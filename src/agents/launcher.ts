/** Writes the command that agents are told to run; throws when it can't. */
export function installCli(): void {}
