import { buildIfStale } from '../../scripts/build.mjs'

/** One build for all tests: those that start the command line, the worker or the page use it. */
export const setup = buildIfStale
