import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { toNumber } from "../../../core/format/numbers.ts";
import { fuelLitres } from "./fuel.ts";

export interface Refuelling {
  id: string;
  numero: number;
  data: string;
  placa: string;
  km: number;
  motorista: string;
  litros: number;
  valor: number;
  /** Nothing where the km of this sale or of the one before says too little. */
  kmPorLitro: number | null;
}

const dateOf = ({ dataHoraFechamento, createdAt = "" }: PedidoJson) => dataHoraFechamento || createdAt;

/** What a vehicle took, the newest first, with how far it went on it. */
export function historicoDoVeiculo(sales?: readonly PedidoJson[] | null): Refuelling[] {
  let before: Refuelling | undefined;
  const rows = [...(sales ?? [])]
    .sort((a, b) => Date.parse(dateOf(a)) - Date.parse(dateOf(b)))
    .map((sale) => {
      const km = toNumber(sale.postoKm);
      const litros = fuelLitres(sale);
      const isKnown = before !== undefined && before.km > 0 && km > before.km && litros > 0;
      const row: Refuelling = {
        id: sale.id ?? "",
        numero: sale.numero ?? 0,
        data: dateOf(sale),
        placa: sale.postoPlaca ?? "",
        km,
        motorista: sale.postoMotoristaNome ?? "",
        litros,
        valor: toNumber(sale.valorTotal),
        kmPorLitro: isKnown ? Math.round(((km - before!.km) / litros) * 100) / 100 : null,
      };
      before = row;
      return row;
    });
  return rows.reverse();
}
