import type { FoundRepo } from '../../common/records/setup.ts'

/** Repositories in the person's usual folders, newest first. */
export const foundRepos = async (): Promise<FoundRepo[]> => []
