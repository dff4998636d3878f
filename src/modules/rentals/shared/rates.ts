/** What a car costs for the rented time. One file for client and gateway. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { VehicleJson } from "#schema/produto/produto_pb.js";
import { toCents } from "../../../core/money/money.ts";

const DAY = 86_400_000;
const [WEEK, MONTH] = [7, 30];

/** Days of 24 hours from the pick-up on; one that has begun counts. */
export function rentedDays(start?: string, end?: string): number {
  const span = Date.parse(end ?? "") - Date.parse(start ?? "");
  return span > 0 ? Math.ceil(span / DAY) : 0;
}

interface RateLine {
  id: "mensal" | "semanal" | "diaria";
  /** "mês" */
  unit: string;
  quantity: number;
  cents: number;
}

const totalOf = (lines: readonly RateLine[]) => lines.reduce((sum, { quantity, cents }) => sum + quantity * cents, 0);

/** The cheapest way to cover the days by the car's rates; nothing where it has none that cover them. */
export function ratesFor(
  { dailyRate, weeklyRate, monthlyRate }: Pick<VehicleJson, "dailyRate" | "weeklyRate" | "monthlyRate">,
  days: number,
): RateLine[] {
  const [day, week, month] = [toCents(dailyRate), toCents(weeklyRate), toCents(monthlyRate)];
  const whole = (rest: number, length: number, cents: number) =>
    cents > 0 ? [0, Math.floor(rest / length), Math.ceil(rest / length)] : [0];
  const choices = whole(days, MONTH, month).flatMap((months) => {
    const rest = Math.max(0, days - months * MONTH);
    return whole(rest, WEEK, week).flatMap((weeks): RateLine[][] => {
      const single = Math.max(0, rest - weeks * WEEK);
      if (single && !day) return [];
      const lines: RateLine[] = [
        { id: "mensal", unit: "mês", quantity: months, cents: month },
        { id: "semanal", unit: "semana", quantity: weeks, cents: week },
        { id: "diaria", unit: "diária", quantity: single, cents: day },
      ];
      return [lines.filter(({ quantity }) => quantity)];
    });
  });
  return days > 0 ? (choices.toSorted((a, b) => totalOf(a) - totalOf(b))[0] ?? []) : [];
}

export const rateCents = totalOf;

/** Id of the line for days that were added once others had been charged; it names their last one. */
export const addedDays = (last: number): string => `diaria-${last}`;

/** Lines of a rental that stand for the car itself. */
export const isRateLine = (id = ""): boolean => /^(mensal|semanal|diaria(-\d+)?)$/.test(id);

/** How many days one of such a line stands for. */
export const daysIn = (id = ""): number => ({ mensal: MONTH, semanal: WEEK })[id] ?? 1;

type Rental = Pick<PedidoJson, "rentCar" | "servicos">;

/** Id of the charge for days that were used and not charged before the return, of which a rental has at most one. */
export const LATE = "atraso";
export const isChargedAtReturn = ({ rentCar }: Rental): boolean =>
  Boolean(rentCar?.charges?.some(({ id }) => id === LATE));

/** For how many days the rental's lines stand. A price that was typed by hand is for all days agreed on. */
export function chargedDaysOf({ rentCar = {}, servicos = [] }: Rental): number {
  const agreed = rentedDays(rentCar.startDate, rentCar.endDate);
  if (servicos.some(({ id }) => isRateLine(id))) return rentCar.chargedDays || agreed;
  const beside = new Set([...(rentCar.extras ?? []), ...(rentCar.charges ?? [])].map(({ id }) => id));
  return servicos.some(({ id }) => !beside.has(id)) ? agreed : 0;
}

/** Nobody charges a delay below an hour. */
export const PATIENCE = 3_600_000;

/**
 * Used days that nobody has charged, at the rental's own price of a day, else at the fleet's. A little delay does not add one to days that were
 * agreed on and are still to be charged.
 */
export function uncharged(
  order: Rental,
  vehicle: VehicleJson = {},
  until = new Date().toISOString(),
): { days: number; cents: number } {
  const { startDate, endDate } = order.rentCar ?? {};
  const charged = chargedDaysOf(order);
  const agreed = rentedDays(startDate, endDate);
  const used = rentedDays(startDate, until);
  const isLittleLate = used > agreed && Date.parse(until) - Date.parse(endDate ?? "") <= PATIENCE;
  const days = Math.max(0, (isLittleLate && agreed > charged ? agreed : used) - charged);
  const price = order.servicos?.find(({ id }) => id === "diaria")?.valorUnitario;
  return { days, cents: charged ? days * toCents(price ?? vehicle.dailyRate) : totalOf(ratesFor(vehicle, days)) };
}
