/** Operations of the till: opening, supply, withdrawal. Users who may sell can do them, without access to the register of accounts. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import {
  CaixaOperadorService,
  type OperacaoCaixaRequestJson,
  type OperacaoCaixaResponseJson,
  type TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isSameCurrency } from "../../../src/core/money/currencies.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isOfEarlierShift } from "../../../src/modules/cash/shared/closings.ts";
import { isOutside } from "../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../core/context.ts";
import { untell } from "../../core/dayNotices.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { tellQuietly, tellTakenBack } from "../orders/shared/takenBack.ts";
import { closeTurn } from "./closings.ts";
import { bringBack, openQuestion, setApart } from "./stayedCash.ts";
import { accountOf, demandActive } from "./shared/accounts.ts";
import {
  carry,
  countedBeside,
  inHand,
  looseCash,
  mustHold,
  standing,
  takeOver,
  useCounted,
  waitingIn,
} from "./shared/drawer.ts";
import { postMovement, staysOutside, transferMoney } from "./shared/movements.ts";
import {
  beginTurn,
  cashIn,
  currentTurn,
  demandTill,
  drawerOf,
  drawerOfTurn,
  joinTurn,
  ownDrawerId,
  turns,
} from "./shared/turns.ts";

rule(CaixaOperadorService.method.situacao, ({ turnoId }, context) => {
  demandTill(context);
  // What lies in a colleague's drawer is for whoever may count it.
  if (turnoId) context.demand("financeiro.fechamento_caixa.aceita");
  const till = accountOf(context);
  const turno = turnoId ? turns(context).get(turnoId) : currentTurn(context);
  const contas = context
    .records(CaixaSchema)
    .list()
    .filter(
      ({ id, inativo, tipo, tipoMoeda }) =>
        id !== till.id && !inativo && tipo !== "TIPO_CAIXA_CARTAO" && isSameCurrency(tipoMoeda, till.tipoMoeda),
    );
  return {
    turno,
    dinheiroNoCaixa: fromCents(Math.max(0, beside(context, turno))),
    fechamentoEmEspera: (turno && openQuestion(context, turno)?.numero) ?? 0,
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
    // Nobody has counted what the last shift took: it lies in the drawer, too.
    const uncounted = open && isOfEarlierShift(open) ? Math.max(0, cashIn(context, open)) : 0;
    const begun = open ?? beginTurn(context);
    const turno = turns(context).update(begun.id!, { ...begun, comAbertura: true });
    const descricao = described("Troco de abertura", request.motivo);
    const comesFrom = request.caixaId || request.veioDeFora;
    const typed = Math.max(0, toCents(request.valor));
    const known = comesFrom ? 0 : Math.min(uncounted, typed);
    const amount = typed - known;
    // It could have gone home, and the change be new.
    tellQuietly(context, "em dinheiro de vendas sem caixa aberto, contado depois como troco", {
      what: `Abertura com ${formataDinheiro(request.valor)}`,
      amount: known,
      actionUrl: "/fechamento-caixa",
    });
    const { kept, loose } = comesFrom ? { kept: 0, loose: 0 } : findChange(context, turno, amount);
    if (!comesFrom && amount > kept)
      turns(context).update(turno.id!, { ...turns(context).get(turno.id!), trocoNovo: fromCents(amount - kept) });
    setApart(context, drawerOf(turno), turno.id!);
    const answer = { turno: turns(context).get(turno.id!) };
    if (!amount) return answer;
    if (request.caixaId)
      return { ...answer, movimentoCaixa: between(context, turno, request.caixaId, "", amount, "ABERTURA", descricao) };
    const posting = { source: "ABERTURA", sourceId: turno.id!, tipoPagamento: "DINHEIRO" } as const;
    // What lay in no drawer goes straight into the turn, unless the drawer has held some as well.
    const gaveta = kept === loose ? "" : drawerOf(turno);
    if (gaveta) lay(context, turno, loose);
    if (kept)
      postMovement(context, {
        ...posting,
        key: newId(),
        amount: -kept,
        turnoId: "",
        gaveta,
        descricao: "Dinheiro que ficou no caixa, para a abertura",
      });
    return {
      ...answer,
      movimentoCaixa: postMovement(context, { ...posting, key: newId(), amount, turnoId: turno.id, descricao }),
    };
  });
});

/** What the caller's drawer holds beside his open turn. */
const beside = (context: Context, turno?: TurnoCaixaJson): Cents =>
  mustHold(context, turno ? drawerOf(turno) : ownDrawerId(context)) - (turno ? cashIn(context, turno) : 0);

/** Cash that lay in no drawer lies in this turn's. */
const lay = (context: Context, turno: TurnoCaixaJson, amount: Cents): void =>
  carry(
    context,
    amount,
    { gaveta: "", turnoId: "" },
    { gaveta: drawerOf(turno), turnoId: "" },
    { sourceId: turno.id!, descricao: "Dinheiro sem gaveta, para a abertura" },
  );

/**
 * The typed change is what lies in the drawer. What is missing there lies in none from now on; what is more comes from closings
 * that wait, from cash in no drawer, and from drawers of colleagues who have closed them. Answers how much of it was `kept` and is not new,
 * and how much of that still lies in no drawer (`loose`).
 */
function findChange(context: Context, turno: TurnoCaixaJson, amount: Cents): { kept: Cents; loose: Cents } {
  const [gaveta, left] = [drawerOf(turno), Math.max(0, beside(context, turno))];
  const [drawer, none] = [gaveta, ""].map((place) => ({ gaveta: place, turnoId: "" }));
  if (amount < left) {
    const about = { sourceId: turno.id!, descricao: "Dinheiro que a abertura não encontrou na gaveta" };
    carry(context, left - amount, drawer, none, about);
    turns(context).update(turno.id!, { ...turno, faltouNaAbertura: fromCents(left - amount) });
    return { kept: amount, loose: 0 };
  }
  let missing = amount - left;
  // What she has counted herself may lie in the office by now, if a colleague had the drawer since.
  const isOwn = waitingIn(context, gaveta).some((closing) => inHand(closing) === missing);
  if (!isOwn) missing -= takeOver(context, turno, missing, true);
  missing -= useCounted(context, gaveta, missing);
  const found = Math.min(missing, looseCash(context));
  const isOfSales = standing(context, "", found).every(({ account }) => account === accountOf(context).id);
  const loose = isOfSales ? found : 0;
  lay(context, turno, found - loose);
  missing -= found;
  missing -= bringBack(context, turno, missing, { change: amount });
  missing -= takeOver(context, turno, missing);
  const other = countedBeside(context, turno).find(({ sangria }) => sangria);
  if (other) missing -= bringBack(context, turno, missing, { change: amount, last: other });
  return { kept: amount - missing, loose };
}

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
    // Counted cash that waits was added by now; what is still missing was never there.
    const missing = -mustHold(context, drawerOf(turno));
    if (missing > 0) {
      const there = formataDinheiro(fromCents(Math.max(0, amount - missing)));
      const other = turns(context)
        .list({ match: { aberto: true } })
        .find((turn) => turn.operadorId && turn.id !== turno.id && cashIn(context, turn) > 0);
      // Whoever counts the drawer does so without knowing what should be there.
      const held = context.can("financeiro.fechamento_caixa.aceita") ? `tem ${there}` : "não tem tanto";
      const hints = [
        // Without an opening the books know of no change in her drawer.
        turno.comAbertura ? "" : 'Se havia troco na gaveta, informe-o antes em "Abrir caixa".',
        other ? `O que está no de ${other.operadorNome} sai por uma sangria dele.` : "",
      ].filter(Boolean);
      throw invalid(
        `${other ? "O seu caixa" : "O caixa"} ${held} em dinheiro. ${hints.join(" ") || "Se há mais na gaveta, registre antes o suprimento."}`,
        "valor",
      );
    }
    if (isOutside(movimentoCaixa))
      tellTakenBack(context, {
        what: movimentoCaixa.descricao ?? "",
        amount,
        actionUrl: "/movimento-caixa",
        isUsual: true,
      });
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
const wayOut = (turn: TurnoCaixaJson) =>
  turn.operadorId || isOfEarlierShift(turn)
    ? "Feche-o antes de abrir de novo."
    : 'Todos trabalham nele. Para cada pessoa ter o seu, feche-o e ligue "Um caixa por usuário" nas configurações de vendas.';

const hour = ({ inicio = "" }: TurnoCaixaJson) =>
  new Date(inicio)
    .toLocaleString("pt-BR", { day: "2-digit", month: "2-digit", hour: "2-digit", minute: "2-digit" })
    .replace(",", " às");

/** Change is needed at once: what leaves a till in the evening is not what another one had got in the morning. */
const FETCHED_IN = 2 * 3_600_000;

/** The other side of change that one till gives another: each operator has typed his own, and nothing has left the company. */
const otherTill = (context: Context, turno: TurnoCaixaJson, { source, amount }: { source: string; amount: Cents }) =>
  context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: source === "SANGRIA" ? "SUPRIMENTO" : "SANGRIA", valor: fromCents(-amount) },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: new Date(Date.now() - FETCHED_IN).toISOString() }],
      orderBy: [{ fieldName: "code" }],
    })
    .findLast(
      (one) =>
        one.turnoId &&
        drawerOfTurn(context, one.turnoId) !== drawerOf(turno) &&
        !one.planoContaId &&
        staysOutside(context, one),
    );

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
  for (const other of [from, to].filter(Boolean)) demandActive(accountOf(context, other));
  if (!from && !to) {
    const own = { ...posting, key: sourceId, amount: isExit ? -amount : amount };
    const other = source === "ABERTURA" ? undefined : otherTill(context, turno, own);
    if (other && !isExit) {
      const { descricao: what = "", userId = "", createdAt: at = "" } = other;
      untell(context, { what, amount, userId, at });
    }
    return postMovement(context, { ...own, sourceId: other?.sourceId ?? sourceId });
  }
  const [exit, entry] = transferMoney(context, {
    ...posting,
    from,
    to,
    items: [{ amount, tipoPagamento: "DINHEIRO" }],
  });
  return isExit ? exit : entry;
}
