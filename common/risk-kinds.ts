/** The categories of risks. `RISK_PROMPTS` describes them to the models. */
export const RISK_KINDS = ['security', 'data', 'money', 'breaks', 'behavior'] as const
