/** What the risks of a change can be about. `RISK_PROMPTS` explains them to the models. */
export const RISK_KINDS = ['security', 'data', 'money', 'breaks', 'behavior'] as const
