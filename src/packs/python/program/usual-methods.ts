import { anyPattern } from '../../shared/any-pattern.ts'

// These only show something, unless a class adds other methods. Some libraries also provide such views.
const SHOWS = anyPattern(
  /\b(?:Base)?(?:Template|List|Detail|DateDetail|Filter)View\b/,
  /\b(?:Base)?(?:ArchiveIndex|(?:Year|Month|Week|Day|Today)Archive)View\b/,
  /\b(?:Password(?:ResetDone|ResetComplete|ChangeDone)|APIRoot)View\b|\b(?:JavaScript|JSON)Catalog\b|Spectacular\w+View\b/,
)
// These show a form and receive it, whichever of the two methods a class overrides.
const EDITS = /\b(?:(?:Base)?(?:Create|Update|Form)|\w*(?:FormSet|Wizard))View\b/
const DELETES = /\b(?:Base)?DeleteView\b/
const EDITS_ACCOUNT = /\b(?:Login|Signup|PasswordChange|PasswordReset(?:Confirm)?)View\b/
// These provide tokens of Django REST framework, Simple JWT and Django OAuth Toolkit.
const RECEIVES =
  /\bToken(?:Obtain\w*|Refresh\w*|Verify|Blacklist)View\b|\b(?:Revoke)?TokenView\b|\bObtain\w*Token\b|\b(?:obtain|refresh|verify)_(?:auth|jwt)_token\b/
const ANSWERS_QUERIES = /\bGraphQLView\b/
// Views of REST APIs have the same names, but only receive data.
const USES_PAGES = /\bdjango\.contrib\.auth(?:\.views\b|\s+import\b[^\n]*\bviews\b)|\ballauth(?:\.\w+)*\.views\b/

/**
 * Returns the HTTP methods of Django's own views, and of classes that extend them. `text` is the code that uses them.
 * Empty for other classes.
 */
export function usualMethods(classes: string, text: string): string[] {
  if (DELETES.test(classes)) return ['GET', 'POST', 'DELETE']
  if (RECEIVES.test(classes)) return ['POST']
  if (ANSWERS_QUERIES.test(classes)) return ['GET', 'POST']
  if (EDITS.test(classes) || (EDITS_ACCOUNT.test(classes) && USES_PAGES.test(text))) return ['GET', 'POST']
  return SHOWS.test(classes) ? ['GET'] : []
}
