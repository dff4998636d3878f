/** Times that customers have booked by themselves, for steps and sentences. */
import { perTown, type Customer, type Professional } from "./town.ts";

export interface Booked {
  /** It becomes another one when it is moved. */
  id: string;
  customer: Customer;
  professional: Professional;
  start: string;
  /** Whether he has it at members' price. */
  isMembers?: boolean;
  isCancelled?: boolean;
}
export const bookedTimes = perTown((): Booked[] => []);
