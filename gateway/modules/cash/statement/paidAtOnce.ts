/** Goods that were paid when they came: they made no payable, so their money would seem a part of what else is owed to the supplier. */
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { accountsOf } from "../../nfe/shared/acceptance.ts";
import { labelOf, notes } from "../../nfe/shared/notes.ts";
import { around } from "../shared/balances.ts";
import { type Asked, onDay, type Recogniser } from "./asked.ts";
import { standingAround } from "./counterparts.ts";
import { launch, type Said } from "./paying.ts";
import { NEAR } from "./reach.ts";

interface Purchase {
  id?: string;
  label: string;
  at?: string;
  /** What it leaves without instalments. */
  left: Cents;
  account: () => Said;
}

const leftOf = (total: number | undefined, instalments: readonly { valor?: number }[] = []): Cents =>
  toCents(total) - toCents(sum(instalments.map(({ valor }) => valor)));

/** What this supplier has brought about the line's day, by his notes and by entries that no note has followed. */
function boughtFrom(context: Context, { line }: Asked, pessoaId: string): Purchase[] {
  const near = (fieldName: string) => around([line.data!], NEAR.title, NEAR.title, fieldName);
  const accepted = notes(context).list({
    match: { tipo: "nfeentrada", situacao: "ACEITA", "pessoa.id": pessoaId },
    conditions: near("dataHoraEmissao"),
  });
  const entered = context.records(StockMovementSchema).list({
    match: { type: "INPUT", situacao: "FINALIZADA", "pessoa.id": pessoaId },
    conditions: near("dataHoraMovimento"),
  });
  return [
    ...accepted.map((note) => ({
      id: note.id,
      label: labelOf(note),
      at: note.dataHoraEmissao,
      left: leftOf(note.total, note.duplicatas),
      account() {
        const { planoContaId, planoContaNome } = accountsOf(context, note);
        return { planoContaId, planoContaNome };
      },
    })),
    ...entered
      .filter(({ notaId }) => !notaId)
      .map(({ id, numero, dataHoraMovimento: at, total, parcelas, planoContaId, planoContaNome }) => ({
        ...{ id, label: `entrada ${numero}`, at, left: leftOf(total, parcelas) },
        account: () => ({ planoContaId, planoContaNome }),
      })),
  ];
}

/** Just what goods have cost that came without instalments, where whom the line names is owed something else. */
export const paidAtOnce: Recogniser = (asked) => {
  const { context, line, paid, invoices } = asked;
  const { person: pessoaId, name: pessoaNome } = invoices[0] ?? {};
  if (!pessoaId) return undefined;
  const launched = standingAround(context, line, { source: "EXTRATO", pessoaId }, 2 * NEAR.title);
  const bought = boughtFrom(context, asked, pessoaId).find(
    ({ left, label }) => left === paid && !launched.some(({ descricao }) => descricao === label),
  );
  if (!bought) return undefined;
  const { id, label, at, account } = bought;
  return {
    question: `${asked.money()} são da ${label} de ${pessoaNome} (${onDay(at)}), que entrou sem parcela para eles.`,
    about: [id],
    agree(said) {
      const own = { ...said, ...(!said.planoContaId && account()), descricao: label, pessoaId, pessoaNome };
      asked.match({ movimentoCaixaIds: [launch(context, line, own).id!] });
    },
  };
};
