/** The costs of a rental are lines of services, from which totals, payments and notes are made. Extras and charges refer to their lines by id. */
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ChargeSchema, ExtraSchema, type ChargeJson, type ExtraJson } from "#schema/rentcarmodel/rentcarmodel_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { chargeTypeOptions } from "../../../src/modules/rentals/shared/charges.ts";
import { addedDays, isRateLine, ratesFor, rentedDays } from "../../../src/modules/rentals/shared/rates.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { demandLimits } from "../orders/shared/orders.ts";
import { chargeCode, defaultService, EXTRA, RENTAL } from "./defaultServices.ts";
import type { VehicleJson } from "#schema/produto/produto_pb.js";

const MOST = 1_000_000_000;

function price(value: unknown, field: string): number {
  const cents = toCents(value as number);
  if (!(cents >= 0 && cents <= MOST)) throw invalid("Informe um valor que não seja negativo.", field);
  return fromCents(cents);
}

export function extraOf(context: Context, sent: ExtraJson): { extra: ExtraJson; line: PedidoServicoJson } {
  const name = sent.name?.trim() ?? "";
  if (!name) throw invalid("Informe o nome do adicional.", "extra.name");
  demandLimits(ExtraSchema, sent);
  const quantity = sent.quantity || 1;
  if (quantity < 0 || quantity > 10_000) throw invalid("Informe uma quantidade de 1 a 10.000.", "extra.quantity");
  const amount = price(sent.price, "extra.price");
  const id = sent.id || newId();
  const service = defaultService(context, EXTRA);
  return {
    extra: {
      id,
      name,
      description: sent.description?.trim(),
      price: amount,
      quantity,
      totalAmount: fromCents(toCents(amount) * quantity),
    },
    line: {
      id,
      servicoId: service.id,
      codigo: service.codigo,
      servicoNome: name,
      observacao: sent.description?.trim(),
      quantidade: quantity,
      valorUnitario: amount,
      un: "UN",
    },
  };
}

export function chargeOf(
  context: Context,
  sent: ChargeJson,
  known?: ChargeJson,
): { charge: ChargeJson; line: PedidoServicoJson } {
  const type = sent.type || "OTHER";
  const kind = chargeTypeOptions.find(({ value }) => value === type);
  if (!kind) throw invalid("Escolha o tipo da cobrança.", "charge.type");
  const name = sent.name?.trim() || kind.text;
  demandLimits(ChargeSchema, sent);
  const amount = price(sent.amount, "charge.amount");
  if (!amount) throw invalid("Informe o valor da cobrança.", "charge.amount");
  const id = sent.id || newId();
  const service = defaultService(context, chargeCode(type));
  return {
    charge: {
      id,
      name,
      description: sent.description?.trim(),
      amount,
      type,
      createdAt: known?.createdAt ?? new Date().toISOString(),
    },
    line: {
      id,
      servicoId: service.id,
      codigo: service.codigo,
      servicoNome: name,
      observacao: sent.description?.trim(),
      quantidade: 1,
      valorUnitario: amount,
      un: "UN",
    },
  };
}

const serviceOfCar = (context: Context, name: string) => {
  const { id: servicoId, codigo } = defaultService(context, RENTAL);
  return { servicoId, codigo, servicoNome: `Locação ${name}`.trim(), un: "UN" };
};

/** The line for days that are added to others, which keep their price. */
export function lineOfAdded(
  context: Context,
  { days, until, cents, car }: { days: number; until: number; cents: number; car: string },
): PedidoServicoJson {
  const isEven = cents % days === 0;
  return {
    id: addedDays(until),
    ...serviceOfCar(context, `${car} (mais ${countText(days, "diária", "diárias")})`),
    quantidade: isEven ? days : 1,
    valorUnitario: fromCents(isEven ? cents / days : cents),
  };
}

/** The lines for the rented days of the car. */
export function rateLines(
  context: Context,
  { rentCar = {} }: PedidoJson,
  vehicle: VehicleJson | undefined,
): PedidoServicoJson[] {
  const days = rentedDays(rentCar.startDate, rentCar.endDate);
  if (!days) throw invalid("Informe a retirada e a devolução antes de lançar as diárias.", "rentCar.startDate");
  if (!vehicle) throw invalid("Escolha um veículo da frota antes de lançar as diárias.", "rentCar.vehicleId");
  const rates = ratesFor(vehicle, days);
  if (!rates.length) throw invalid("Este veículo não tem diária no cadastro da frota.", "rentCar.vehicleId");
  const car = [vehicle.make, vehicle.model].filter(Boolean).join(" ");
  return rates.map(({ id, unit, quantity, cents }) => ({
    id,
    ...serviceOfCar(context, `${car} (${unit})`),
    quantidade: quantity,
    valorUnitario: fromCents(cents),
  }));
}

/** Updates extras and charges after their lines were changed in the list of services. */
export function followLines({ servicos = [], rentCar }: PedidoJson): PedidoJson["rentCar"] {
  const lines = new Map(servicos.map((line) => [line.id, line]));
  const extras = rentCar?.extras?.flatMap((extra) => {
    const line = lines.get(extra.id);
    const [each, quantity] = [Number(line?.valorUnitario ?? 0), Number(line?.quantidade ?? 0)];
    return line
      ? [
          {
            ...extra,
            price: each,
            quantity: Math.round(quantity),
            totalAmount: fromCents(Math.round(toCents(each) * quantity)),
          },
        ]
      : [];
  });
  const charges = rentCar?.charges?.flatMap((charge) => {
    const line = lines.get(charge.id);
    return line
      ? [{ ...charge, amount: fromCents(Math.round(toCents(line.valorUnitario) * Number(line.quantidade ?? 1))) }]
      : [];
  });
  return { ...rentCar, extras, charges };
}

export const withoutOwnLines = ({ servicos = [], rentCar }: PedidoJson): PedidoServicoJson[] => {
  const own = new Set([...(rentCar?.extras ?? []), ...(rentCar?.charges ?? [])].map(({ id }) => id));
  return servicos.filter(({ id }) => !own.has(id) && !isRateLine(id));
};
