/** How long a prescription holds, by the company's settings. Nobody is stopped by it: the customer may know that his eyes are the same. */
import type { OticaConfigJson } from "#schema/config/sales_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime, toDayText } from "@/core/format/dates";
import { addMonths } from "@/core/money/dueDates";
import { REPOSICAO } from "./shared/block";

export interface Validade {
  /** Warning that the prescription was too old on the day of the sale. */
  vencida?: string;
  /** Warning that it was too old if the customer is a child: the register of people tells no age. */
  crianca?: string;
}

export function validadeReceita(
  { otica, createdAt }: PedidoJson,
  settings: OticaConfigJson = {},
  now = new Date(),
): Validade {
  const { origem, data } = otica?.receita ?? {};
  // A replacement copies the glasses that the customer wears, and needs no prescription.
  if (!data || origem === REPOSICAO) return {};
  const sold = toDayText(createdAt ?? now);
  const ended = (months: number) => {
    const day = addMonths(toDayText(data), months);
    return day < sold
      ? `venceu em ${formatDatetime(day, "DD/MM/YYYY")} (validade de ${months} ${months === 1 ? "mês" : "meses"}).`
      : "";
  };
  const text = ended(settings.validadeReceitaMeses || 12);
  if (text) return { vencida: `A receita ${text}` };
  const child = ended(settings.validadeReceitaMesesCrianca || 6);
  return child ? { crianca: `Se for de criança, a receita ${child}` } : {};
}
