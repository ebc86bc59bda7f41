/** What was unfolded of the risks, and what is being sent. It lasts as long as the page. */
export const riskView = {
  /** All that is to be settled before merging, however much there is. */
  allMustsShown: false,
  notAProblemOpen: false,
  /** Keys of risks worth checking whose whole text is shown in the diff. */
  openRiskItems: new Set<string>(),
  /** Keys of risks that an agent is just being asked to fix, each behind its change's id. */
  fixesUnderWay: new Set<string>(),
}
