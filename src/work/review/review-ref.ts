/** What a reviewer may name: a pull request by its number, or a branch. */
export type ReviewRef = { pr: number; branch?: undefined } | { branch: string; pr?: undefined }

/** Reads a branch name, a pull request's number or its address; throws when it is none of them. */
export function parseRef(input: string): ReviewRef {
  const text = input.trim()
  const pr = prNumber(text)
  if (pr !== undefined) return { pr }
  const branch = text.replace(/^origin\//, '').replace(/^refs\/heads\//, '')
  if (!/^\w[\w./-]*$/.test(branch) || branch.includes('..') || branch.length > 200) {
    throw new Error(`"${text}" doesn't look like a branch name, PR number or PR URL.`)
  }
  return { branch }
}

/** What people see as the name of a review. */
export const labelOf = ({ pr, branch }: ReviewRef) => branch ?? `PR #${pr}`

/** Whether two references, each as a reviewer gave it, mean the same pull request or branch. */
export function isSameReview(one: string, other: string): boolean {
  const [first, second] = [one, other].map(nameOf)
  return first !== undefined && first === second
}

function nameOf(input: string): string | undefined {
  try {
    return labelOf(parseRef(input))
  } catch {
    return undefined
  }
}

/** The number of the pull request that a reference means; undefined when it means a branch. */
export function prNumber(input: string): number | undefined {
  const [, plain, inAddress] = /^#?(\d+)$|\/pull\/(\d+)/.exec(input.trim()) ?? []
  const digits = plain ?? inAddress
  return digits === undefined ? undefined : Number(digits)
}

/** The "owner/name" in the address of a pull request on GitHub, in lower case. */
export function slugOf(input: string): string | undefined {
  const [, owner, name] = /github\.com\/([\w.-]+)\/([\w.-]+?)(?:\.git)?\/pull\/\d+/i.exec(input) ?? []
  return owner && name && `${owner}/${name}`.toLowerCase()
}

/** Whether a repository fetched from this address is the one with this "owner/name". */
export function isRemoteOf(slug: string, address: string): boolean {
  const text = address
    .trim()
    .toLowerCase()
    .replace(/\.git$/, '')
  return text.endsWith(`/${slug}`) || text.endsWith(`:${slug}`)
}

/** The folder name for a review with this label. */
export function folderName(label: string): string {
  return label
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase()
}
