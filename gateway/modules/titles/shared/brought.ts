/** Debts that came from another system by a file. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { NfeDuplicataJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { noteNumber } from "../../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../../core/context.ts";
import { broughtDebt, titles } from "./titles.ts";

/** The customer's debts for a sale that came from there as well. */
export const broughtWith = (context: Context, { importado, numero, pessoa }: PedidoJson): ContasJson[] =>
  importado && numero && pessoa?.id
    ? titles(context)
        .list({
          match: { tipo: "rec", pessoaId: pessoa.id },
          conditions: [broughtDebt],
        })
        .filter(({ numDocumento }) => noteNumber(numDocumento) === Number(numero))
    : [];

/** Instalments of a supplier's note whose debts came from another system before the note, with what was left of them. */
export function broughtBills(context: Context, note: NfeJson): Map<NfeDuplicataJson, ContasJson> {
  const { numero, pessoa, duplicatas = [] } = note;
  const match = { tipo: "pag", situacao: ["PENDENTE", "QUITADO"] };
  const owners = [{ pessoaId: pessoa?.id }, { pessoaNome: pessoa?.nome }].filter((own) => Object.values(own)[0]);
  const left = owners
    .flatMap((own) => titles(context).list({ match: { ...match, ...own }, conditions: [broughtDebt] }))
    .filter(({ numDocumento }) => !numDocumento || (numero && noteNumber(numDocumento) === Number(numero)));
  const found = new Map<NfeDuplicataJson, ContasJson>();
  for (const row of duplicatas) {
    const title = left.find(
      (one) =>
        ![...found.values()].some(({ id }) => id === one.id) &&
        dayOf(one.vencimento!) === dayOf(row.vencimento!) &&
        // A list without the notes' numbers tells by its amounts alone.
        (one.numDocumento ? toCents(one.valor) <= toCents(row.valor) : toCents(one.valor) === toCents(row.valor)),
    );
    if (title) found.set(row, title);
  }
  return found;
}
