/** A bank account of its own for tests, with what was booked in it and what its statement says. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type {
  ConciliarResponseJson,
  ExtratoLancamentoJson,
  ImportarExtratoResponseJson,
  SugestaoJson,
} from "#schema/conciliacao/conciliacao_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { balanceOf } from "./shared/balances.ts";
import { postMovement } from "./shared/movements.ts";

/**
 * Counts back in spans of 24 hours from the present moment: `ago(0)` is today, `ago(3)` three days
 * earlier.
 */
export const ago = (days: number): Day => dayOf(new Date(Date.now() - days * 86_400_000));

export type TestBank = ReturnType<typeof testBank>;

/**
 * Creates the account at once, under a random name, so two banks in one shop stay apart. The
 * helpers share its `caixaId` and act as `ana`.
 */
export function testBank(shop: Pick<TestCompanies, "call">, ana: Context) {
  const caixaId = ana
    .records(CaixaSchema)
    .create({ nome: `Banco ${newId()}`, tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!;
  const call = <T>(path: string, body: object) => shop.call<T>(ana, "POST", `/conciliacao/${path}`, body);
  return {
    caixaId,
    call,
    // `amount` is in currency units and booked in cents. 15:00 at -03:00 is 18:00 UTC, so the
    // movement has the same date in both zones. `more` comes last and overrides any default, even
    // the account or the key.
    books(days: number, amount: number, more: Partial<Parameters<typeof postMovement>[1]> = {}) {
      const key = newId();
      return postMovement(ana, {
        account: caixaId,
        amount: toCents(amount),
        source: "MANUAL",
        sourceId: key,
        key,
        createdAt: `${ago(days)}T15:00:00-03:00`,
        descricao: "Boleto",
        tipoPagamento: "BOLETO",
        ...more,
      });
    },
    async says(...rows: [days: number, amount: number, text: string][]) {
      // -1234.5 becomes "-1234,50", with a decimal comma and no thousands separator. The text goes
      // in unquoted, so it must hold no semicolon or line break.
      const table = rows.map(([days, amount, text]) => `${ago(days)};${text};${amount.toFixed(2).replace(".", ",")}`);
      const arquivo = Buffer.from(["Data;Histórico;Valor", ...table].join("\n")).toString("base64");
      return call<ImportarExtratoResponseJson>("importar", { caixaId, arquivo });
    },
    suggests: () => call<{ sugestoes: SugestaoJson[] }>("sugerir", { caixaId }).then(({ sugestoes }) => sugestoes),
    // Takes what `suggests` answers, but sends on just the three id fields.
    matches: (itens: SugestaoJson[]) =>
      call<ConciliarResponseJson>("conciliar", {
        itens: itens.map(({ lancamentoId, movimentoCaixaId, movimentoCaixaIds }) => ({
          lancamentoId,
          movimentoCaixaId,
          movimentoCaixaIds,
        })),
      }),
    // Filters by account as well, so lines of another bank in the same shop stay out.
    async lines(situacao: string) {
      const { extratoLancamentoList } = await call<{ extratoLancamentoList: ExtratoLancamentoJson[] }>("list", {
        filter: {
          conditions: [
            { fieldName: "situacao", value: situacao },
            { fieldName: "caixaId", value: caixaId },
          ],
        },
      });
      return extratoLancamentoList;
    },
    launches: (lancamentoId = "", mesmoDinheiro = "", pergunta = "") =>
      outcome(call("lancar", { lancamentoId, descricao: "Depósito", mesmoDinheiro, pergunta })),
    /** Unmatches a line and ignores it, so that nothing is left of what it has booked. */
    async drops({ id = "" }: ExtratoLancamentoJson) {
      // Has to succeed before the line is ignored: if unmatching rejects, the second call is not
      // made.
      await call("desconciliar", { lancamentoIds: [id] });
      await call("ignorar", { lancamentoIds: [id] });
    },
    // Read straight from the books, not through a route, and in cents: 12.5 booked counts as 1250.
    balance: () => balanceOf(ana, caixaId),
  };
}
