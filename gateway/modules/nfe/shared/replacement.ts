/** CFOP for full notes that replace consumer notes, which have moved goods and money already, and within the state. */
export const REPLACEMENT_CFOP = "5929";
