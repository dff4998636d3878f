/**
 * The only door through which money moves: `postMovement` writes the movement and changes the account's balance in one
 * transaction, and what gave rise to it can never move money twice.
 */
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { accountOf } from "./accounts.ts";

/** Kinds of records that give rise to movements. */
export type MovementSource = "MANUAL" | "TITULO" | "PEDIDO" | "TRANSFERENCIA" | "SUPRIMENTO" | "SANGRIA" | "FECHAMENTO" | "EXTRATO" | "CARTAO" | (string & {});

type Details = Pick<
  MovimentoCaixaJson,
  | "descricao" | "pessoaId" | "pessoaNome" | "planoContaId" | "planoContaNome" | "centroCustoId" | "centroCustoNome"
  | "tipoPagamento" | "formaPagamentoId" | "formaPagamentoNome" | "tipoMoeda" | "obs" | "docNumber" | "competence"
  | "dataHoraInicial" | "dataHoraFinal"
>;

export interface Posting extends Details {
  /** Id or name of the account; empty: the one of sales. */
  account?: string;
  /** Above 0 enters the account, below 0 leaves it. */
  amount: Cents;
  source: MovementSource;
  sourceId: string;
  /** Names what is booked, such as a payment's id: the same key moves money once, however often it is posted. */
  key: string;
  /** For sample data only. */
  createdAt?: string;
}

const keyOf = ({ source, key }: Pick<Posting, "source" | "key">) => `${source}:${key}`;

/** What was booked under the key, taken back or not. */
export const findMovement = (context: Context, source: MovementSource, key: string): MovimentoCaixaJson | undefined =>
  context.records(MovimentoCaixaSchema).first({ match: { sourceKey: keyOf({ source, key }) } });

function setBalance({ store, orgId }: Context, account: CaixaJson, saldo: number): void {
  // No version of its history: each movement tells of itself.
  store.put(CaixaSchema.typeName, orgId, { id: account.id!, data: { ...account, saldo } as JsonObject });
}

export function postMovement(context: Context, posting: Posting): MovimentoCaixaJson {
  const { account: wanted, amount, source, sourceId, key, ...details } = posting;
  if (!Number.isSafeInteger(amount) || amount === 0) throw invalid("Informe o valor do lançamento.", "valor");
  return context.transaction(() => {
    const known = findMovement(context, source, key);
    if (known) {
      if (known.reversedById) throw invalid("Este lançamento já foi estornado. Faça um novo.");
      return known;
    }
    const account = accountOf(context, wanted);
    const saldo = fromCents(toCents(account.saldo) + amount);
    const { user } = context.caller;
    const movement = context.records(MovimentoCaixaSchema).create({
      ...details,
      competence: details.competence ?? details.createdAt ?? new Date().toISOString(),
      caixa: account.id,
      caixaNome: account.nome,
      caixaTipoMoeda: account.tipoMoeda || "BRL",
      tipoMoeda: details.tipoMoeda || account.tipoMoeda || "BRL",
      tipoPagamento: details.tipoPagamento || "DINHEIRO",
      operacao: amount > 0 ? "c" : "d",
      valor: fromCents(amount),
      saldo,
      source,
      sourceId,
      sourceKey: keyOf(posting),
      userId: user?.id,
      userName: user?.name,
    });
    setBalance(context, account, saldo);
    return movement;
  });
}

/** Books the opposite of a movement, once; both stay in the account's books. */
export function reverseMovement(context: Context, id: string, reason: string): MovimentoCaixaJson {
  return context.transaction(() => {
    const records = context.records(MovimentoCaixaSchema);
    const movement = records.get(id);
    if (movement.reversedById) return records.get(movement.reversedById);
    const { descricao, pessoaId, pessoaNome, planoContaId, planoContaNome, centroCustoId, centroCustoNome } = movement;
    const { tipoPagamento, formaPagamentoId, formaPagamentoNome, tipoMoeda, docNumber } = movement;
    const counter = postMovement(context, {
      pessoaId, pessoaNome, planoContaId, planoContaNome, centroCustoId, centroCustoNome,
      tipoPagamento, formaPagamentoId, formaPagamentoNome, tipoMoeda, docNumber,
      descricao: `Estorno: ${descricao}`.slice(0, 200),
      account: movement.caixa,
      amount: -toCents(movement.valor),
      source: movement.source ?? "",
      sourceId: movement.sourceId ?? "",
      key: `${movement.sourceKey}:estorno`,
    });
    records.update(counter.id!, { ...counter, reversesId: id, reverseReason: reason });
    records.update(id, { ...movement, reversedById: counter.id, reverseReason: reason });
    return records.get(counter.id!);
  });
}
