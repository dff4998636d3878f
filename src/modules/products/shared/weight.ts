/** Goods that lie on the scale when they are sold. */
import { converteUnidade } from "../../../core/format/numbers.ts";

interface Sold {
  un?: string | null;
}

export const isByWeight = ({ un }: Sold): boolean => /^(KG|GR?)$/i.test(un ?? "");

export const toKilos = (quantity: number, { un }: Sold): number => converteUnidade(quantity, un, "KG") ?? quantity;

/** Scales tell kilos; the goods may have their price by the gram. */
export const fromKilos = (kilos: number, { un }: Sold): number => converteUnidade(kilos, "KG", un) ?? kilos;
