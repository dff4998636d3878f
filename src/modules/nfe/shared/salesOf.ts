const SALE = "pedido:";

/** The ids of the sales from which notes were made. */
export const salesOf = (notes: readonly { origens?: string[] }[]): string[] => [
  ...new Set(
    notes.flatMap(({ origens = [] }) =>
      origens.filter((one) => one.startsWith(SALE)).map((one) => one.slice(SALE.length)),
    ),
  ),
];
