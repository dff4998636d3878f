/** For tests: a small shop with a till, three people who work at it, and a safe. */
import "../../core/zone.ts";
import { setTimeout as pause } from "node:timers/promises";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type {
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
  SituacaoCaixaResponseJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { createCompany, memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { makeTestCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import "./accounts.rules.ts";
import "./closings.rules.ts";
import "./movements.rules.ts";
import "./till.rules.ts";
import { accountOf } from "./shared/accounts.ts";
import { balanceOf } from "./shared/balances.ts";
import { mustHold } from "./shared/drawer.ts";
import { postMovement, reverseMovement } from "./shared/movements.ts";
import { currentTurn } from "./shared/turns.ts";

/**
 * Static imports run before this line, so the rule modules above have loaded, and `till.rules.ts`
 * has made its `rule` calls, before this import starts. As a static import it would lose that
 * order.
 */
const { findRoute } = await import("../../core/routes.ts");

export type Who = "ana" | "lia" | "rui";

/** Room for shops, with a store of its own for each test file. */
export function makeShops() {
  const companies = makeTestCompanies([], findRoute);
  return {
    close: companies.close,
    call: companies.call,
    // Shops made here share one store, so each needs an `id` of its own.
    makeShop: (id: string, ownTills = false) => makeShop(companies, id, ownTills),
  };
}

/** A shop with the people who work there. With `ownTills`, each has his own drawer. */
function makeShop({ as, call, system }: TestCompanies, id: string, ownTills: boolean) {
  createCompany(system, { id, name: id });
  const people = Object.fromEntries(
    (["ana", "lia", "rui"] as const).map((name) => {
      // The shop's id in front lets the same three names exist in several shops: shop "a" gets
      // a.ana, a.lia and a.rui. The same string is passed to `as` below.
      const user = `${id}.${name}`;
      system.users.create(
        { name, email: `${user}@x.example`, username: user, defaultOrgId: id, orgs: { [id]: memberOf(id, "admin") } },
        user,
      );
      return [name, as(user)];
    }),
  ) as Record<Who, Context>;
  const { ana } = people;
  // Without `ownTills` no config is written at all. With it, the defaults are stored under the
  // shop's id and just `caixaPorUsuario` changes.
  if (ownTills) {
    const config = newConfig();
    ana
      .records(ConfigSchema)
      .create({ ...config, nome: id, vendas: { ...config.vendas, caixaPorUsuario: true } } as ConfigJson, id);
  }
  const safe = ana.records(CaixaSchema).create({ nome: "Cofre", tipoMoeda: "BRL" }).id!;
  // Goes through the route as that person, so the till's rules apply. `post` below writes to the
  // books directly and skips them.
  const till = <T>(who: Who, path: string, body: object) =>
    call<T>(people[who], "POST", `/fechamento-caixa/${path}`, body);
  // Takes currency units. The key is new on each call, while `more` can replace `sourceId`, so
  // several movements may belong to one sale.
  const post = (who: Who, amount: number, more: Partial<Parameters<typeof postMovement>[1]> = {}) => {
    const key = newId();
    return postMovement(people[who], {
      amount: toCents(amount),
      source: "PEDIDO",
      sourceId: key,
      key,
      descricao: "Venda",
      ...more,
    });
  };
  return {
    people,
    safe,
    // Pass the same `sale` to split one sale over several payments, or to name it later in
    // `takeBack`. Left out, each call is a new sale.
    sell: (who: Who, amount: number, tipoPagamento = "DINHEIRO", sale = newId()) =>
      post(who, amount, { tipoPagamento, sourceId: sale }),
    /** Gives cash back for goods of a sale. */
    takeBack(who: Who, amount: number, vendaId: string) {
      // `ana` records the return, whoever hands out the cash. The movement points to the return,
      // and the return to the sale.
      const { id: sourceId = "" } = ana.records(DevolucaoSchema).create({ vendaId });
      return post(who, -amount, { source: "DEVOLUCAO", sourceId, descricao: "Devolução" });
    },
    cancel: (who: Who, { id = "" }: MovimentoCaixaJson) => reverseMovement(people[who], id, "Engano"),
    // Refused while the current turn already has `comAbertura`. A turn that began without an
    // opening can still get one.
    open: (who: Who, valor: number, more = {}) => till(who, "abertura", { valor, ...more }),
    // What the drawer holds beside the open turn, not below zero: with 150 in it, of which the
    // turn took 50, this is 100.
    offered: async (who: Who) => (await till<SituacaoCaixaResponseJson>(who, "situacao", {})).dinheiroNoCaixa,
    async count(who: Who, dinheiro: number, more: FechamentoCaixaRapidoRequestJson = {}) {
      // Timestamps count in milliseconds. The short wait keeps the count from falling in the same
      // one as the movement booked just before.
      await pause(2);
      return (await till<{ fechamentoCaixa: FechamentoCaixaJson }>(who, "rapido", { dinheiro, ...more }))
        .fechamentoCaixa;
    },
    /** Accepts a closing: its cash stays, or goes to the safe. */
    accept: ({ id }: FechamentoCaixaJson, to: "stays" | "safe", more = {}) =>
      till("ana", "aceita", { id, ...(to === "safe" && { realizarSangria: true, caixaDestinoId: safe }), ...more }),
    // Done by `ana`, as in `accept`, whoever counted.
    reject: ({ id }: FechamentoCaixaJson) => till("ana", "rejeita", { id, motivo: "Conte de novo" }),
    // Moves cash from the shop's main account to the safe without the `sangria` rule, so that
    // rule's check of what the drawer holds does not run here.
    transfer: (who: Who, valor: number) =>
      call(people[who], "POST", "/movimento-caixa/transferencia", {
        caixaOrigemId: accountOf(ana).id,
        caixaDestinoId: safe,
        itens: [{ valor, tipoPagamento: "DINHEIRO" }],
      }),
    pay: async (who: Who, valor: number, more = {}) =>
      (
        await call<{ movimentoCaixa: MovimentoCaixaJson }>(people[who], "POST", "/movimento-caixa", {
          movimentoCaixa: { descricao: "Verduras", valor, operacao: "d", ...more },
        })
      ).movimentoCaixa,
    // Reads the closing afresh. What `count` answered is a snapshot and does not show a later
    // `accept` or `reject`.
    closing: (id = "") =>
      call<{ fechamentoCaixa: FechamentoCaixaJson }>(ana, "GET", `/fechamento-caixa/${id}`).then(
        ({ fechamentoCaixa }) => fechamentoCaixa,
      ),
    // In currency units, like the amounts the helpers take, whereas `balance` of the test bank
    // answers cents.
    inSafe: () => fromCents(balanceOf(ana, safe)),
    inSales: (tipoPagamento = "DINHEIRO") =>
      fromCents(balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento })),
    /** What the till itself has found too much (+) or too little (-). */
    found: () =>
      ana.records(MovimentoCaixaSchema).sum("valor", { match: { source: "ACERTO", tipoPagamento: "DINHEIRO" } }),
    /** What the books expect in a drawer, by its name or the one who has it. */
    mustHold: (name = "LOJA") => fromCents(mustHold(ana, name in people ? people[name as Who].user.id! : name)),
    // Asks as that person. A turn without an operator is shared, so in a shop without `ownTills`
    // it can be one that a colleague began.
    hasTurn: (who: Who) => Boolean(currentTurn(people[who])),
  };
}
export type Shop = ReturnType<typeof makeShop>;
