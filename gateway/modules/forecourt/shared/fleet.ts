/** Vehicles with an agreement: their consumption and their remaining limits. */
import { ConvenioSchema, type ConvenioJson } from "#schema/convenio/convenio_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { VeiculoSchema, type VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { formataDinheiro, quantityText, toNumber } from "../../../../src/core/format/numbers.ts";
import { foldWords, plateOf } from "../../../../src/core/format/text.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { dayInMonth, type Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../../src/core/money/money.ts";
import { fuelLitres, isFuelLine, litres3 } from "../../../../src/modules/forecourt/shared/fuel.ts";
import { limitesDoVeiculo, limitKeys, validaVinculo } from "../../../../src/modules/forecourt/shared/frotaPdv.ts";
import { isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { isWholeBack, keptOf } from "../../nfe/shared/kept.ts";
import { demandWithinInvoice } from "../../titles/shared/agreementTitles.ts";
import { demandPunctuality } from "../../titles/shared/creditLimit.ts";

const vehicles = (context: Context) => context.records(VeiculoSchema);

/**
 * Falls back on the creation time while there is no closing time, and gives "" if both are
 * missing.
 */
export const saleTime = ({ dataHoraFechamento, createdAt = "" }: PedidoJson): string => dataHoraFechamento || createdAt;

/**
 * Both days belong to the period. A missing one leaves that end open, so {} covers all sales.
 */
interface Period {
  from?: Day;
  until?: Day;
}

const within = ({ from, until }: Period) => [
  ...(from ? [{ fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "GTE", value: from } as const] : []),
  ...(until ? [{ fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "LTE", value: until } as const] : []),
];

/** Closed sales of vehicles, the newest first, without what came back of them. */
const salesOf = (context: Context, vehicleIds: string[], period: Period = {}): PedidoJson[] =>
  vehicleIds.length
    ? context
        .records(PedidoSchema)
        .list({
          match: { postoVeiculoId: vehicleIds, situacao: "FECHADO" },
          conditions: within(period),
          orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" }],
        })
        .map((order) => keptOf(context, order))
        .filter(({ produtos }) => produtos?.length)
    : [];

/** Sales of a customer to a typed plate, also from before its vehicle was registered. */
const typedSales = (
  context: Context,
  pessoaId: string,
  plate: string,
  conditions: FilterConditionJson[],
): PedidoJson[] =>
  context
    .records(PedidoSchema)
    .list({
      match: { "pessoa.id": pessoaId, situacao: "FECHADO", postoVeiculoId: undefined },
      conditions,
      orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" }],
    })
    .filter((sale) => plateOf(sale.postoPlaca) === plate)
    .map((sale) => keptOf(context, sale))
    .filter(({ produtos }) => produtos?.length);

/** The time of a sale that is being paid again, since the vehicle may have been back meanwhile; otherwise nothing. */
const firstPaid = ({ pagamentos = [], createdAt }: PedidoJson): string | undefined =>
  pagamentos.some(({ situacao }) => situacao === "CANCELADO") ? createdAt : undefined;

/**
 * Without this condition a sale closed without a reading would count as the last one and give 0.
 */
const hasKm = { fieldName: "postoKm", fieldType: "FLOAT", operator: "GT", value: "0" } as const;

/** The odometer reading of the vehicle's last valid sale. */
export function lastKm(context: Context, vehicleId: string, order: PedidoJson = {}): number {
  // Set only if a payment of the order was cancelled. Sales closed after the order was created are
  // then ignored, since their higher readings would make its own look like a step back.
  const until = firstPaid(order);
  // Ten rows are read although one is wanted, because the order itself and sales that came back
  // whole are skipped afterwards.
  const last = context
    .records(PedidoSchema)
    .list({
      match: { postoVeiculoId: vehicleId, situacao: "FECHADO" },
      conditions: [
        hasKm,
        ...(until
          ? [{ fieldName: "dataHoraFechamento", fieldType: "DATE_TIME", operator: "LTE", value: until } as const]
          : []),
      ],
      orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" }],
      limit: 10,
    })
    .find((other) => other.id !== order.id && !isWholeBack(context, other));
  // An order that is being paid again stops here even without a result, giving 0, because the
  // search by plate below has no time limit and could find a later sale.
  if (last || until) return Number(last?.postoKm ?? 0);
  const { pessoaId = "", placa } = vehicles(context).find(vehicleId) ?? {};
  // Sales from before the registration carry no vehicle id, so they are searched by owner and
  // plate. Both are needed.
  const typed = pessoaId && placa ? typedSales(context, pessoaId, placa, [hasKm]) : [];
  // 0 means that no earlier reading is known.
  return Number(typed.find(({ id }) => id !== order.id)?.postoKm ?? 0);
}

/**
 * The reading is worked out anew from the sales and replaces any ultimoKm the record holds.
 */
export const withLastKm = (context: Context, vehicle: VeiculoJson): VeiculoJson => ({
  ...vehicle,
  ultimoKm: lastKm(context, vehicle.id!),
});

/**
 * Without a customer there is no search at all, so a sale in nobody's name has no agreement.
 */
export const agreementOf = (context: Context, pessoaId = ""): ConvenioJson | undefined =>
  pessoaId ? context.records(ConvenioSchema).first({ match: { pessoaId } }) : undefined;

// --- For the customer himself

/** A customer's vehicles in use, by plate. */
export const vehiclesOf = (context: Context, pessoaId: string): VeiculoJson[] =>
  vehicles(context)
    .list({ match: { pessoaId }, orderBy: [{ fieldName: "placa" }] })
    .filter(({ inativo }) => !inativo)
    .map((vehicle) => withLastKm(context, vehicle));

/**
 * One entry stands for a whole sale. If it has two fuels, their litres and values are added and
 * their names joined.
 */
interface Fueling {
  /** Id of the sale. */
  pedidoId: string;
  numero?: number;
  data: string;
  veiculoId?: string;
  placa?: string;
  motorista?: string;
  km: number;
  litros: number;
  valor: number;
  produtoNome: string;
}

/** Fill-ups of a customer's vehicles, the newest first, with totals; none for vehicles of others. */
export function fuelingsOf(
  context: Context,
  pessoaId: string,
  { veiculoId = "", ...period }: Period & { veiculoId?: string } = {},
) {
  // Starts from the customer's own vehicles, so a foreign veiculoId leaves an empty list, for
  // which salesOf answers without a query.
  const ids = vehicles(context)
    .list({ match: { pessoaId } })
    .map(({ id }) => id!)
    .filter((id) => !veiculoId || id === veiculoId);
  // A vehicle may have changed hands. Its sales in the name of another person are left out,
  // although the vehicle is the customer's now.
  const fuelings = salesOf(context, ids, period)
    .filter(({ pessoa }) => pessoa?.id === pessoaId)
    .map((sale): Fueling => {
      // Other goods in the same sale count neither in the value nor in the product names.
      const fuel = (sale.produtos ?? []).filter(isFuelLine);
      return {
        pedidoId: sale.id!,
        numero: sale.numero,
        data: saleTime(sale),
        veiculoId: sale.postoVeiculoId,
        placa: sale.postoPlaca,
        motorista: sale.postoMotoristaNome,
        km: Number(sale.postoKm ?? 0),
        litros: fuelLitres(sale),
        valor: fromCents(fuel.reduce((sum, line) => sum + toCents(line.valorTotal), 0)),
        produtoNome: [...new Set(fuel.map(({ nome }) => nome))].join(", "),
      };
    });
  // The values are added in cents, since sums of decimal fractions drift: 0.1 + 0.2 is not exactly
  // 0.3.
  return {
    fuelings,
    totalLitros: litres3(fuelings.reduce((sum, { litros }) => sum + litros, 0)),
    totalValor: fromCents(fuelings.reduce((sum, { valor }) => sum + toCents(valor), 0)),
  };
}

/**
 * The keys also decide which of limitKeys a customer may change; the texts end the sentence that
 * refuses a limit. The first two share a text, as one is in litres and the other in money.
 */
const limitNames: Record<string, string> = {
  limiteLitrosAbastecimento: "por abastecimento",
  limiteValorAbastecimento: "por abastecimento",
  limiteLitrosDia: "por dia",
  limiteLitrosMes: "por mês",
};

/**
 * What a customer may set himself. Other members, such as plate, owner and permitted products, are
 * kept from the stored vehicle by changeByCustomer.
 */
type CustomerChange = Pick<
  VeiculoJson,
  "limiteLitrosAbastecimento" | "limiteValorAbastecimento" | "limiteLitrosDia" | "limiteLitrosMes" | "motoristas"
>;

/** Changes a vehicle's limits by its customer, who cannot exceed his agreement. */
export function changeByCustomer(
  context: Context,
  pessoaId: string,
  vehicleId: string,
  change: CustomerChange,
): VeiculoJson {
  const vehicle = vehicles(context).find(vehicleId);
  // A missing vehicle and one of somebody else give the same error, so the answer does not reveal
  // that the vehicle exists.
  if (vehicle?.pessoaId !== pessoaId) throw notFound("Veículo não encontrado.");
  const agreement = agreementOf(context, pessoaId);
  // Each of these limits is written from the change, even one that the change leaves out; it does
  // not fall back on the stored value as the drivers do below.
  const limits = Object.fromEntries(
    limitKeys
      .filter((key) => key in limitNames)
      .map((key) => {
        const wanted = toNumber(change[key as keyof CustomerChange]);
        const most = toNumber(agreement?.[key]);
        if (wanted < 0) throw invalid("O limite não pode ser negativo.", key);
        const stored = toNumber((vehicle as Record<string, unknown>)[key]);
        // An agreement limit of 0 sets no ceiling. A stored limit above the ceiling may be sent
        // back unchanged, so that other members can still be edited. With 100 allowed and 150
        // stored, 150 and 80 pass, but 120 is refused.
        if (most > 0 && wanted > most && wanted !== stored) {
          const text = key === "limiteValorAbastecimento" ? formataDinheiro(most) : `${quantityText(most)} L`;
          throw invalid(
            `O seu convênio permite até ${text} ${limitNames[key]}. Para um limite maior, fale com o posto.`,
            key,
          );
        }
        return [key, wanted];
      }),
  );
  return withLastKm(
    context,
    vehicles(context).update(vehicleId, { ...vehicle, ...limits, motoristas: change.motoristas ?? vehicle.motoristas }),
  );
}

// --- At the till

interface Consumption {
  /**
   * Both are in litres, and the month includes the day.
   */
  litrosDia: number;
  litrosMes: number;
}

/**
 * The vehicle's consumption on the day and in the month of a sale, without that sale. Unregistered vehicles are found by their plate; what a
 * customer took by his agreement without naming any counts together.
 */
export function consumptionOf(context: Context, order: PedidoJson): Consumption {
  const { id, postoVeiculoId, postoPlaca, pessoa } = order;
  // Normally today. A sale that is being paid again counts on the day it was created, or its
  // litres would be held against another day's limit.
  const day = dayOf(firstPaid(order) ?? new Date());
  // Covers the month to its end and not just to the day, so for a sale that is paid again, later
  // sales of that month count too.
  const period = { from: dayInMonth(day, 1), until: dayInMonth(day, 31) };
  // A registered vehicle's plate comes from the register, not from what was typed. It serves to
  // find sales made before the registration.
  const plate = plateOf(postoVeiculoId ? vehicles(context).find(postoVeiculoId)?.placa : postoPlaca);
  // Needed only without a plate, to tell sales on the agreement from those paid in other ways.
  const method = plate ? "" : agreementOf(context, pessoa?.id)?.formaPagamentoId;
  // No sale is counted twice: salesOf finds those with the vehicle's id, typedSales those without
  // any. If plate is empty, typedSales gives the customer's sales without a plate, and only those
  // with an effective payment by the agreement's method stay.
  const sales = [
    ...(postoVeiculoId ? salesOf(context, [postoVeiculoId], period) : []),
    ...(pessoa?.id ? typedSales(context, pessoa.id, plate, within(period)) : []).filter(
      ({ pagamentos }) =>
        plate || pagamentos?.some((payment) => isEffective(payment) && payment.formaPagamentoId === method),
    ),
  ];
  // Leave out sales to the vehicle's former owner.
  const others = sales.filter((sale) => sale.id !== id && sale.pessoa?.id === pessoa?.id);
  const sum = (list: PedidoJson[]) => litres3(list.reduce((total, sale) => total + fuelLitres(sale), 0));
  // Sales of 40 L on the day and 60 L on another day of the month give litrosDia 40 and litrosMes
  // 100.
  return { litrosDia: sum(others.filter((sale) => dayOf(saleTime(sale)) === day)), litrosMes: sum(others) };
}

/** Refuses a driver who is not on the vehicle's list, if it has one. Nobody has to be named unless the agreement wants it. */
function demandDriver({ placa, motoristas = [] }: VeiculoJson, driver = "", isAsked = false): void {
  // An unnamed driver passes here unless the agreement asks for one, even if the vehicle has a
  // list.
  if (!driver.trim() && !isAsked) return;
  // Blank names are dropped, so a list with nothing but blank entries counts as no list and admits
  // anybody.
  const names = motoristas.flatMap(({ nome }) => nome?.trim() || []);
  // Both names go through foldWords, so that they are compared in the same form.
  if (!names.length || names.some((name) => foldWords(name) === foldWords(driver))) return;
  const may = new Intl.ListFormat("pt-BR", { type: "disjunction" }).format(names);
  throw invalid(
    driver.trim()
      ? `${driver.trim()} não está entre os motoristas do veículo ${placa}. Pode abastecer: ${may}.`
      : `Informe o motorista do veículo ${placa}: ${may}.`,
    "postoMotoristaNome",
  );
}

/** Only the till asks for km and driver. A service order names its vehicle itself, and others are about none. */
const isAtTill = ({ tipo = "ped", produtos = [] }: PedidoJson): boolean => tipo === "ped" || produtos.some(isFuelLine);

function demandRegistered(context: Context, order: PedidoJson): void {
  const [refusal, placa] = ["Este convênio só aceita veículos cadastrados.", plateOf(order.os?.numeroSerie)];
  // This is only called for orders without a vehicle, so a sale at the till is refused at once.
  if (isAtTill(order)) throw invalid(`${refusal} Informe a placa em Frota.`, "postoVeiculoId");
  const own = { pessoaId: order.pessoa?.id, placa, inativo: undefined };
  // A service order passes if its plate belongs to a vehicle of the same customer that is not
  // inactive. Orders of other types that are not at the till pass without a check.
  if (order.tipo === "os" && !(placa && vehicles(context).exists({ match: own })))
    throw invalid(`${refusal} Informe a placa de um deles na ordem de serviço.`, "os.numeroSerie");
}

/** Checks a sale against its agreement. Call it in the transaction that closes the sale, so that two tills cannot both use the rest. */
export function authorise(context: Context, order: PedidoJson): Consumption & { veiculo?: VeiculoJson } {
  const { postoVeiculoId, pessoa } = order;
  const found = postoVeiculoId ? vehicles(context).find(postoVeiculoId) : undefined;
  // An id without a record must not pass as an unregistered vehicle, since the owner, the
  // permitted fuels and the vehicle's own limits would then go unchecked.
  if (postoVeiculoId && !found)
    throw invalid("O veículo desta venda não está mais no cadastro. Busque a placa de novo.", "postoVeiculoId");
  // The order is passed along so that its own reading is not taken for the previous one.
  const vehicle = found && { ...found, ultimoKm: lastKm(context, found.id!, order) };
  if (vehicle && vehicle.pessoaId !== pessoa?.id) {
    throw invalid(
      `O veículo ${vehicle.placa} é de ${vehicle.pessoaNome}, e a venda está em nome de ${pessoa?.nome || "ninguém"}.`,
      "pessoa",
    );
  }
  if (vehicle?.inativo) throw invalid(`O veículo ${vehicle.placa} está inativo.`, "postoVeiculoId");
  const agreement = agreementOf(context, pessoa?.id);
  // A missing agreement has to come back as a fault from here, because the lines below use
  // agreement! without checking it. Away from the till, km and driver are not demanded, so a copy
  // with both switched off is checked.
  const faults = validaVinculo({
    convenio: agreement && !isAtTill(order) ? { ...agreement, exigeKm: false, exigeMotorista: false } : agreement,
    veiculo: vehicle ?? { pessoaNome: pessoa?.nome },
    km: order.postoKm,
    motorista: order.postoMotoristaNome,
  });
  if (faults.length) throw invalid(faults.join(" "), "postoKm");
  if (!vehicle && agreement!.exigeVeiculoCadastrado) demandRegistered(context, order);
  demandPunctuality(context, agreement!);
  demandWithinInvoice(context, agreement!, order);

  const fuel = (order.produtos ?? []).filter(isFuelLine);
  // Empty without a vehicle or without a list, and then every fuel is permitted.
  const allowed = new Set(vehicle?.produtosPermitidos?.map(({ produtoId }) => produtoId));
  const wrong = allowed.size ? fuel.find(({ produtoId }) => !allowed.has(produtoId)) : undefined;
  if (wrong) throw invalid(`O veículo ${vehicle!.placa} não pode abastecer ${wrong.nome}.`, "produtos");

  const limits = limitesDoVeiculo(vehicle, agreement);
  const litres = fuelLitres(order);
  // Only fuel counts towards the limit in money; other goods in the sale do not.
  const cents = fuel.reduce((sum, line) => sum + toCents(line.valorTotal), 0);
  // Leaves out this order, whose litres demand adds itself. Otherwise they would count twice.
  const consumption = consumptionOf(context, order);
  const demand = (taken: number, sale: number, limit: number, when: string) => {
    // A limit of 0 means none, and a sale without fuel passes even if the limit is used up.
    // Reaching the limit exactly is allowed: with 100 L and 70 L taken, 30 L pass and 31 L are
    // refused.
    if (limit <= 0 || sale <= 0 || litres3(taken + sale) <= limit) return;
    const before = taken > 0 ? `, já abasteceu ${quantityText(taken)} L` : "";
    throw invalid(
      `O limite é de ${quantityText(limit)} L ${when}${before}, e esta venda tem ${quantityText(sale)} L.`,
      "produtos",
    );
  };
  // A single fill-up looks at this sale alone, so nothing counts as taken before.
  demand(0, litres, limits.limiteLitrosAbastecimento, "por abastecimento");
  if (limits.limiteValorAbastecimento > 0 && cents > toCents(limits.limiteValorAbastecimento)) {
    throw invalid(
      `O limite é de ${formataDinheiro(limits.limiteValorAbastecimento)} por abastecimento, e esta venda tem ${formataDinheiro(fromCents(cents))}.`,
      "produtos",
    );
  }
  demand(consumption.litrosDia, litres, limits.limiteLitrosDia, "por dia");
  demand(consumption.litrosMes, litres, limits.limiteLitrosMes, "por mês");
  if (vehicle) demandDriver(vehicle, order.postoMotoristaNome, agreement!.exigeMotorista);
  // The consumption returned is the one before this sale.
  return { veiculo: vehicle, ...consumption };
}
