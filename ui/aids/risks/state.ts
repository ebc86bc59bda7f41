/** Kept until the page is reloaded. */
export const riskView = {
  /** Whether all risks to fix before merging are shown, instead of the first ones. */
  allMustsShown: false,
  notAProblemOpen: false,
  /** Keys of risks whose whole text is shown in the diff. */
  openRiskItems: new Set<string>(),
  /** Requests to fix a risk that are being sent, as a change id, "|" and the risk's key. */
  fixesUnderWay: new Set<string>(),
}
