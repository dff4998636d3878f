/** Operations of the till: opening, supply, withdrawal. Users who may sell can do them, without access to the register of accounts. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import {
  CaixaOperadorService,
  type OperacaoCaixaRequestJson,
  type OperacaoCaixaResponseJson,
  type TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isSameCurrency } from "../../../src/core/money/currencies.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { closeTurn } from "./closings.ts";
import { accountOf } from "./shared/accounts.ts";
import { cashLeft, takeFromDrawer } from "./shared/drawer.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";
import { beginTurn, cashIn, currentTurn, demandTill, joinTurn, turns } from "./shared/turns.ts";

rule(CaixaOperadorService.method.situacao, (_request, context) => {
  demandTill(context);
  const till = accountOf(context);
  const contas = context
    .records(CaixaSchema)
    .list()
    .filter(
      ({ id, inativo, tipo, tipoMoeda }) =>
        id !== till.id && !inativo && tipo !== "TIPO_CAIXA_CARTAO" && isSameCurrency(tipoMoeda, till.tipoMoeda),
    );
  return {
    turno: currentTurn(context),
    dinheiroNoCaixa: fromCents(cashLeft(context)),
    contas: contas.map(({ id, nome }) => ({ id, nome })),
  };
});

const money = (request: OperacaoCaixaRequestJson): Cents => {
  const amount = toCents(request.valor);
  if (amount <= 0) throw invalid("Informe um valor maior que zero.", "valor");
  return amount;
};

rule(CaixaOperadorService.method.abertura, (request, context) => {
  demandTill(context);
  return context.transaction((): OperacaoCaixaResponseJson => {
    const open = currentTurn(context);
    if (open?.comAbertura)
      throw invalid(`O caixa já está aberto desde ${hour(open)}, por ${open.operadorNome}. ${wayOut(open)}`);
    const left = cashLeft(context);
    const begun = open ?? beginTurn(context);
    const turno = turns(context).update(begun.id!, { ...begun, comAbertura: true });
    const amount = toCents(request.valor);
    if (!amount) return { turno };
    const descricao = described("Troco de abertura", request.motivo);
    if (request.caixaId)
      return { turno, movimentoCaixa: between(context, turno, request.caixaId, "", amount, "ABERTURA", descricao) };
    // Use cash that is in the drawer already as change: it moves from earlier turns to this one.
    const kept = request.veioDeFora ? 0 : takeFromDrawer(context, turno, amount, left);
    const posting = { source: "ABERTURA", sourceId: turno.id!, tipoPagamento: "DINHEIRO" } as const;
    if (kept)
      postMovement(context, {
        ...posting,
        key: newId(),
        amount: -kept,
        turnoId: "",
        descricao: "Dinheiro que ficou no caixa, para a abertura",
      });
    return {
      turno,
      movimentoCaixa: postMovement(context, { ...posting, key: newId(), amount, turnoId: turno.id, descricao }),
    };
  });
});

rule(CaixaOperadorService.method.suprimento, (request, context) => {
  demandTill(context);
  return context.transaction(() => {
    const turno = joinTurn(context);
    return {
      turno,
      movimentoCaixa: between(
        context,
        turno,
        request.caixaId,
        "",
        money(request),
        "SUPRIMENTO",
        described("Suprimento de caixa", request.motivo),
      ),
    };
  });
});

rule(CaixaOperadorService.method.sangria, (request, context) => {
  demandTill(context);
  return context.transaction(() => {
    const turno = joinTurn(context);
    const amount = money(request);
    const movimentoCaixa = between(
      context,
      turno,
      "",
      request.caixaId,
      amount,
      "SANGRIA",
      described("Sangria de caixa", request.motivo),
    );
    // Cash left by earlier turns was added by now; what is still missing was never there.
    const missing = -cashIn(context, turns(context).get(turno.id!));
    if (missing > 0) {
      const there = formataDinheiro(fromCents(Math.max(0, amount - missing)));
      const other = turns(context)
        .list({ match: { aberto: true } })
        .find((turn) => turn.operadorId && turn.id !== turno.id && cashIn(context, turn) > 0);
      throw invalid(
        other
          ? `O seu caixa tem ${there} em dinheiro. O que está no de ${other.operadorNome} sai por uma sangria dele.`
          : `O caixa tem ${there} em dinheiro. Se há mais na gaveta, registre antes o suprimento.`,
        "valor",
      );
    }
    return { turno, movimentoCaixa };
  });
});

rule(CaixaOperadorService.method.rapido, (request, context) => {
  demandTill(context);
  const fechamentoCaixa = closeTurn(context, request);
  return {
    fechamentoCaixa,
    success: true,
    message: `Fechamento nº ${fechamentoCaixa.numero} enviado para conferência.`,
  };
});

const described = (what: string, reason = "") => (reason.trim() ? `${what}: ${reason.trim()}` : what);

/** What to do about an open turn. One without an operator is shared by all; the hint explains how to have one for each user. */
const wayOut = ({ operadorId }: TurnoCaixaJson) =>
  operadorId
    ? "Feche-o antes de abrir de novo."
    : 'Todos trabalham nele. Para cada pessoa ter o seu, feche-o e ligue "Um caixa por usuário" nas configurações de vendas.';

const hour = ({ inicio = "" }: TurnoCaixaJson) =>
  new Date(inicio)
    .toLocaleString("pt-BR", { day: "2-digit", month: "2-digit", hour: "2-digit", minute: "2-digit" })
    .replace(",", " às");

/** Moves cash between the till ("") and another account, or the outside; answers the till's movement. */
function between(
  context: Context,
  turno: TurnoCaixaJson,
  from = "",
  to = "",
  amount: Cents,
  source: "ABERTURA" | "SUPRIMENTO" | "SANGRIA",
  descricao: string,
): MovimentoCaixaJson {
  const sourceId = newId();
  const posting = { source, sourceId, descricao, turnoId: turno.id, tipoPagamento: "DINHEIRO" };
  const isExit = source === "SANGRIA";
  if (!from && !to) return postMovement(context, { ...posting, key: sourceId, amount: isExit ? -amount : amount });
  const [exit, entry] = transferMoney(context, {
    ...posting,
    from,
    to,
    items: [{ amount, tipoPagamento: "DINHEIRO" }],
  });
  return isExit ? exit : entry;
}
