/** A pull request by its number, or a branch by its name. */
export type ReviewRef = { pr: number; branch?: undefined } | { branch: string; pr?: undefined }

/** Parses a branch name, or the number or URL of a pull request. Throws if the input is none of them. */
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

/** Returns the display name of a review. */
export const labelOf = ({ pr, branch }: ReviewRef) => branch ?? `PR #${pr}`

/** Whether two inputs mean the same pull request or branch. */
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

/** Returns the number of a pull request, or undefined if the input means a branch. */
export function prNumber(input: string): number | undefined {
  const [, plain, inAddress] = /^#?(\d+)$|\/pull\/(\d+)/.exec(input.trim()) ?? []
  const digits = plain ?? inAddress
  return digits === undefined ? undefined : Number(digits)
}

/** Returns the "owner/name" from the URL of a pull request on GitHub, in lower case. */
export function slugOf(input: string): string | undefined {
  const [, owner, name] = /github\.com\/([\w.-]+)\/([\w.-]+?)(?:\.git)?\/pull\/\d+/i.exec(input) ?? []
  return owner && name && `${owner}/${name}`.toLowerCase()
}

/** Whether a remote URL belongs to the repository with this "owner/name". */
export function isRemoteOf(slug: string, address: string): boolean {
  const text = address
    .trim()
    .toLowerCase()
    .replace(/\.git$/, '')
  return text.endsWith(`/${slug}`) || text.endsWith(`:${slug}`)
}

export function folderName(label: string): string {
  return label
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase()
}
