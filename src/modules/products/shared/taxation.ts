interface TaxationService {
  getRecordsByIds: (ids: string[]) => Promise<{ icmsAliquota?: number; ipiAliquota?: number }[]>;
}

/** The tax module says how its profiles are loaded. */
export const taxation: { load?: () => Promise<TaxationService> } = {};
