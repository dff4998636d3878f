/** Offers to customers, for steps and sentences. */
import type { Deal, Line } from "./paper.ts";
import { perTown, type Customer, type Seller } from "./town.ts";

export interface Quote extends Deal {
  number: number;
  customer: Customer;
  seller: Seller;
  lines: Line[];
  isAccepted?: boolean;
  isSold?: boolean;
}
export const quotes = perTown((): Quote[] => []);
