/** Two shops of one owner, which may share their goods; for steps and sentences. */
import { perTown } from "./town.ts";

/** Who calls in each shop. */
export const shops = { shop: "Ana", branch: "branch" } as const;
export type Shop = keyof typeof shops;
export const otherShop = (shop: Shop): Shop => (shop === "shop" ? "branch" : "shop");

/** Something that both shops sell. */
export interface Shared {
  id: string;
  name: string;
  state: Record<Shop, "sold" | "off" | "deleted">;
  /** Whether the shop has put it into its category, which the branch does not have. */
  isSorted: boolean;
  /** Cents in each shop: one that has deleted it hears of no other price. */
  price: Record<Shop, number>;
}
interface Group {
  isJoined: boolean;
  goods: Shared[];
  /** Mugs, in the first shop alone. */
  categoryId?: string;
}
export const group = perTown((): Group => ({ isJoined: false, goods: [] }));
