/** What a fleet agreement lets a vehicle take, in numbers and in words. For client and gateway. */
import type { ConvenioJson } from "#schema/convenio/convenio_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { AutorizaResponseJson, VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { formataDinheiro, quantityText, toNumber } from "../../../core/format/numbers.ts";

export const limitKeys = [
  "limiteLitrosAbastecimento",
  "limiteValorAbastecimento",
  "limiteLitrosDia",
  "limiteLitrosMes",
  "limiteValorFatura",
] as const;
export type Limits = Record<(typeof limitKeys)[number], number>;

const litres = (value: unknown) => `${quantityText(toNumber(value))} L`;

/** The vehicle's own limits, and the agreement's where it has none; 0 is no limit. */
export function limitesDoVeiculo(veiculo?: object | null, convenio?: ConvenioJson | null): Limits {
  const own = (veiculo ?? {}) as Partial<Record<keyof Limits, unknown>>;
  return Object.fromEntries(
    limitKeys.map((key) => [key, toNumber(own[key]) > 0 ? toNumber(own[key]) : toNumber(convenio?.[key])]),
  ) as Limits;
}

export function textosDosLimites(veiculo?: object | null, convenio?: ConvenioJson | null): string[] {
  const { limiteLitrosAbastecimento, limiteValorAbastecimento, limiteLitrosDia, limiteLitrosMes } = limitesDoVeiculo(
    veiculo,
    convenio,
  );
  return [
    ...(limiteLitrosAbastecimento > 0 ? [`${litres(limiteLitrosAbastecimento)} por abastecimento`] : []),
    ...(limiteValorAbastecimento > 0 ? [`${formataDinheiro(limiteValorAbastecimento)} por abastecimento`] : []),
    ...(limiteLitrosDia > 0 ? [`${litres(limiteLitrosDia)} por dia`] : []),
    ...(limiteLitrosMes > 0 ? [`${litres(limiteLitrosMes)} por mês`] : []),
  ];
}

export const textoDoConsumo = (consumo?: AutorizaResponseJson | null): string =>
  `Já abasteceu ${litres(consumo?.litrosDia)} hoje e ${litres(consumo?.litrosMes)} no mês`;

interface Link {
  convenio?: ConvenioJson | null;
  veiculo?: VeiculoJson | null;
  km?: unknown;
  motorista?: string | null;
}

/** Why the vehicle can't be linked to the sale; empty when it can. */
export function validaVinculo({ convenio, veiculo, km: typed, motorista }: Link): string[] {
  if (!convenio)
    return [
      `${veiculo?.pessoaNome || "O cliente do veículo"} não tem convênio: cadastre em Posto › Convênios de frota.`,
    ];
  const km = toNumber(typed);
  const last = toNumber(veiculo?.ultimoKm);
  return [
    ...(convenio.ativo ? [] : [`O convênio de ${convenio.pessoaNome || "cliente"} está inativo.`]),
    ...(convenio.exigeKm && km <= 0 ? ["Informe o km do veículo."] : []),
    ...(km > 0 && km < last ? [`O km informado (${km}) é menor que o último km do veículo (${last}).`] : []),
    ...(convenio.exigeMotorista && !motorista?.trim() ? ["Informe o motorista."] : []),
  ];
}

/** More km than any vehicle drives between two fill-ups: most likely a digit too many. */
const FAR = 10_000;
export function duvidaDoKm(typed: unknown, { ultimoKm }: VeiculoJson): string {
  const [km, last] = [toNumber(typed), toNumber(ultimoKm)];
  return last > 0 && km - last > FAR
    ? `O km informado (${quantityText(km)}) está ${quantityText(km - last)} km acima do último (${quantityText(last)}). Está certo?`
    : "";
}

type FleetFields = Pick<PedidoJson, "postoPlaca" | "postoVeiculoId">;

/** The plate to offer, unless the sale has a registered vehicle already. */
export const placaSemCadastro = (offered?: FleetFields | null, sale?: FleetFields | null): string =>
  sale?.postoVeiculoId ? "" : (offered?.postoPlaca ?? "");
