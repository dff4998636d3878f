/** For the `lost` of `useWork` and `useLoad`: what the browser's log keeps of a failure, for whoever helps an operator. */
export const logged = (what: string) => (error: unknown) =>
  console.warn(`[SupportCenter Chat] Falha ao ${what}:`, error);
