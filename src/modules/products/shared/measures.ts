/** Goods that are cut to size: how many pieces of which sides. */
import { countText, quantityText, toNumber } from "../../../core/format/numbers.ts";

export interface Measured {
  comprimento?: number | null;
  largura?: number | null;
  profundidade?: number | null;
  /** Area of one piece. */
  medida?: number | null;
  pecas?: number | null;
  /** The quantity that is charged. */
  quantidade?: number | null;
}

/** "2 peças de 1,2 × 0,8 m"; empty for what has no sides. */
export function measuresText({ comprimento, largura, profundidade, pecas }: Measured): string {
  const sides = [comprimento, largura, profundidade]
    .filter((side) => toNumber(side))
    .map((side) => quantityText(side, 4));
  if (!sides.length) return "";
  const size = `${sides.join(" × ")} m`;
  return toNumber(pecas) > 1 ? `${countText(toNumber(pecas), "peça", "peças")} de ${size}` : size;
}
