/** For the `lost` of `useWork` and `useLoad`: what the browser's log keeps of a failure, for whoever helps an operator. */
export const logged =
  (what: string, area = "SupportCenter Chat") =>
  (error: unknown) =>
    console.warn(`[${area}] Falha ao ${what}:`, error);
