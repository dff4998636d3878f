/** The product that a line means: the chosen variation, or the product itself where it has none. */
export const productIdOf = ({
  variationProductId,
  produtoId,
}: {
  variationProductId?: string;
  produtoId?: string;
}): string => variationProductId || produtoId || "";
