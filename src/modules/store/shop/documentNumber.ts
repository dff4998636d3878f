/**
 * Picks the text key for the label of a document's number from its `tipo`; an unlisted or absent
 * `tipo` gets the order number's key.
 */
const keys: Readonly<Record<string, string>> = {
  os: "store.checkout.serviceOrderNumber",
  TIPO_AUTHORIZATION: "store.checkout.authorizationNumber",
  TIPO_RENT_CAR: "store.checkout.rentalNumber",
  TIPO_CONTRACT: "store.checkout.contractNumber",
  TIPO_CONTRACTSALES: "store.checkout.contractNumber",
};

/** Under which words a document's number stands. */
export const documentNumberLabelKey = ({ tipo = "" }: { tipo?: string } = {}): string =>
  keys[tipo] ?? "store.checkout.orderNumber";
