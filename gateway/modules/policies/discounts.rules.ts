/** Discount rules: their register, queries before a sale, and their effect on sales documents. */
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import {
  DescontoSchema,
  DescontoService,
  type CriterioJson,
  type DescontoElegivelJson,
  type DescontoJson,
} from "#schema/desconto/desconto_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { asPercent, fromCents, toCents } from "../../../src/core/money/money.ts";
import { mergedParts } from "../../../src/modules/orders/shared/merge.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { followRecords, newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { demandLiving } from "../../core/uses.ts";
import { digest } from "../../core/digest.ts";
import { defineApproval, demandApproval } from "../approvals/shared/approvals.ts";
import { withDiscounts } from "../orders/shared/discounts.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder, demandOpen, orders } from "../orders/shared/orders.ts";
import { salesSettings } from "../orders/shared/settings.ts";
import {
  countUse,
  couponByCode,
  demandCoupon,
  earlierDocuments,
  hasUse,
  normalCode,
  releaseUse,
  usedUp,
  withUses,
} from "./coupons.ts";
import {
  bestOf,
  hasOwnTerms,
  holds,
  isActive,
  isCoupon,
  isOver,
  isYetToStart,
  type Found,
  type Piece,
  type Sale,
} from "./discountRules.ts";
import {
  activeRules,
  applyDiscounts,
  categoryFinder,
  combine,
  costsOtherwise,
  couponProblem,
  firstPurchase,
  forCustomer,
  withTables,
} from "./discounts.ts";

// --- The register

const CEILING = "vendas.desconto.libera";
/**
 * Takes a percentage, not a fraction: 12.5 becomes "12,5%", and 33.333 becomes "33,33%".
 */
const percentText = (value: number) => `${value.toLocaleString("pt-BR", { maximumFractionDigits: 2 })}%`;

/** The largest percentage by which the rule can reduce an item. */
function largestPercent(
  context: Context,
  { descontoPercentual, descontoValor, valorVendaMaiorQue, itens = [], todosOsItens }: DescontoJson,
): number {
  // In cents; 0 if the rule takes no fixed amount off the sale.
  const once = toCents(descontoValor);
  // A fixed amount weighs most in the smallest sale that earns it: R$ 10 off from R$ 50 on is 20%.
  // Without a least value the sale may be as small as the discount itself, so it counts as 100%.
  const ofSale = once ? (toCents(valorVendaMaiorQue) ? asPercent(once, toCents(valorVendaMaiorQue)) : 100) : 0;
  // A rule for all items reduces lines by its general terms and ignores what its entries give, so
  // they must not raise the result here. Exceptions give nothing.
  const entries = todosOsItens ? [] : itens.filter(({ excecao }) => !excecao);
  // An amount off each unit becomes a percentage of the item's present price, so the result for
  // the same rule can change when prices do.
  const ofUnits = entries
    .filter(({ discountValue }) => discountValue)
    .map(({ itemId, discountValue }) => {
      // An id that is no product is looked up among the services below. Entries for a category
      // have no id and thus no price.
      const product = itemId ? context.records(ProdutoSchema).find(itemId) : undefined;
      const price = product
        ? toCents(precoDeVenda(product))
        : toCents((itemId && context.records(ServicoSchema).find(itemId)?.valorUnitario) || 0);
      // R$ 5 off an item of R$ 20 is 25%. Where no price is known, the amount might cover all of
      // it, so the worst case of 100% is assumed.
      return price ? Math.min(100, asPercent(toCents(discountValue), price)) : 100;
    });
  // Takes the largest of the terms and does not add them up. "Leve 3, pague 2" counts as 100 - 200
  // / 3, about 33.33%; `checked` has made sure that the quantity is there and larger than what is
  // paid.
  return Math.min(
    100,
    Math.max(
      Number(descontoPercentual ?? 0),
      ofSale,
      ...entries.map((entry) => Number(entry.descontoPercentual ?? 0)),
      ...entries.map(({ pagas, quantidadeMaiorQue }) => (pagas ? 100 - (100 * pagas) / quantidadeMaiorQue! : 0)),
      ...ofUnits,
    ),
  );
}

/** Whether both rules can apply to the same line. */
function canMeet(context: Context, one: DescontoJson, other: DescontoJson): boolean {
  // The group's id, or empty if the rule is not limited to a group. A sale has one group at most,
  // so rules for two different groups cannot both hold, while a rule without a group can meet
  // either.
  const isFor = ({ tipoGrupo, grupoId }: DescontoJson) => (tipoGrupo === "TIPO_GRUPO_PESSOAS" && grupoId) || "";
  if (isFor(one) && isFor(other) && isFor(one) !== isFor(other)) return false;
  // Compares whole days: a rule that ends on the 10th and one that starts on the 10th still share
  // that day. A missing date leaves that side open.
  const startsLater = (a: DescontoJson, b: DescontoJson) =>
    Boolean(a.validadeAPartir && b.validadeAte && dayOf(a.validadeAPartir) > dayOf(b.validadeAte));
  if (startsLater(one, other) || startsLater(other, one)) return false;
  // Exceptions are not looked at here, so the answer may be yes for rules whose exceptions keep
  // them apart. That errs towards asking for consent.
  if (one.todosOsItens || other.todosOsItens) return true;
  const categories = categoryFinder(context, [one, other]);
  // Turns each entry into a path: the item's id followed by its categories, or the categories
  // alone for an entry that names one.
  const goodsOf = ({ itens = [] }: DescontoJson) =>
    itens
      .filter(({ excecao }) => !excecao)
      .map(({ itemId = "", tipoItem, categoriaId = "" }) =>
        itemId
          ? [itemId, ...categories(itemId, tipoItem === "TIPO_ITEM_SERVICO")]
          : categories("", false, categoriaId || undefined),
      );
  const [own, others] = [goodsOf(one), goodsOf(other)];
  // Two entries meet if the first element of one path lies in the other. Product P in category C
  // gives [P, C] and meets an entry for C, but not [Q, C]: two products of one category are still
  // different lines.
  return own.some((path) => others.some((known) => known.includes(path[0]!) || path.includes(known[0]!)));
}

/** The percentage that other rules can take off the same line. Rules above the limit that were approved do not count. */
function besides(context: Context, next: DescontoJson, id = ""): number {
  // A rule whose last day is over reduces nothing any more, so there is nothing to add to it.
  if (isOver(next)) return 0;
  // Two rules add up if at least one of them is `cumulativo`. The rule itself is left out by its
  // id, or its stored terms would be added to its new ones.
  const met = activeRules(context)
    .filter((other) => !isOver(other))
    .filter((other) => other.id !== id && !other.autorizadoAcimaDoTeto && (next.cumulativo || other.cumulativo))
    .filter((other) => canMeet(context, next, other));
  // With others of 10% and 15% that cannot be combined, and 5% and 3% that can, the result is 15 +
  // 8 = 23. If `next` itself cannot be combined, the filter above has left just the second kind.
  // The 0 in `Math.max` covers an empty list, which would give -Infinity.
  const percents = (adds: boolean) =>
    met.filter(({ cumulativo = false }) => cumulativo === adds).map((other) => largestPercent(context, other));
  // Of rules that cannot be combined, only one applies to a line.
  return Math.max(0, ...percents(false)) + percents(true).reduce((sum, percent) => sum + percent, 0);
}

/** Hash of a rule's scope: items, customers and duration. An approval covers only this scope. */
const reachOf = ({ todosOsItens = false, itens = [], grupoId = "", validadeAte = "" }: DescontoJson): string => {
  // Ids of the entries are left out on purpose of the comparison: `checked` may give an entry a
  // new id without changing what it reaches.
  const goods = itens.map(({ itemId = "", categoriaId = "", excecao = false }) =>
    [itemId, categoriaId, excecao].join(" "),
  );
  // Sorting makes the order of the entries irrelevant, and parsing the date makes two spellings of
  // one moment equal. Without an end date the parsed value is NaN, which JSON writes as null, so
  // having no end is a value of its own.
  const reach = [todosOsItens, grupoId, Date.parse(validadeAte), ...goods.toSorted()];
  return digest(JSON.stringify(reach));
};

/** Prefix for rules without an id, which are identified by their name. */
const NEW = "nova:";

defineApproval({
  type: CEILING,
  measured: true,
  // The id may be that of a stored rule or `nova:` with the name of one that is not stored yet.
  // The latter is not found, and the name without its prefix serves as label.
  describe(id, context) {
    const record = context.records(DescontoSchema).find(id);
    return { recordLabel: `Regra de desconto "${record?.nome ?? id.replace(NEW, "")}"`, recordRoute: "/descontos" };
  },
});

/** Requires approval for a rule above the company's largest discount, and stores who gave it. */
function withConsent(context: Context, next: DescontoJson, stored: DescontoJson | undefined): DescontoJson {
  // Missing or 0 means that the company has set no limit, and then no consent is asked.
  const limit = Number(salesSettings(context).descontoMaximo ?? 0);
  const own = largestPercent(context, next);
  // An inactive rule does not add up with others yet, so it is measured alone. Switching it on
  // passes through here again and counts them.
  const more = limit && isActive(next) ? besides(context, next, stored?.id) : 0;
  // A rule of 10% beside a combinable one of 15% makes 25%, which needs consent under a limit of
  // 20%, though neither does alone.
  const percent = Math.min(100, own + more);
  // Takes the four fields of the consent off the record. They come back below only with a consent,
  // so a rule that is lowered to the limit loses its old one.
  const {
    autorizadoAcimaDoTeto: _1,
    autorizadoPorUserId: _2,
    autorizadoPorUserName: _3,
    percentualEfetivoAutorizado: _4,
    ...plain
  } = next;
  if (!limit || percent <= limit) return plain;
  const parte = reachOf(next);
  // An earlier consent goes on covering the rule while its reach is the same and the percentage is
  // no higher. Agreed at 30%, a change to 25% passes; 35%, or one more category, asks again.
  const isAgreed = stored?.autorizadoAcimaDoTeto && parte === reachOf(stored);
  if (isAgreed && percent <= Number(stored.percentualEfetivoAutorizado ?? 0)) return next;
  // A new rule has no id yet, so its name has to identify the request. Renaming it before it is
  // stored makes it another one.
  const recordId = stored?.id ?? `${NEW}${next.nome}`;
  const reason = `A regra "${next.nome}" dá até ${percentText(percent)} de desconto${more ? ", com as outras que se somam a ela" : ""}, acima do máximo da empresa (${percentText(limit)}).`;
  // The scope carries the percentage, the limit and the hash of the reach, so that a request
  // describes exactly these terms and not the rule in general.
  const scope = { percentual: percent, limite: limit, parte };
  const grant = demandApproval(context, { type: CEILING, recordId, reason, scope });
  // Without a grant in the answer, the user who stores the rule is entered as the one who agreed.
  // The percentage kept includes the other rules, since later changes are compared with that sum.
  return {
    ...plain,
    autorizadoAcimaDoTeto: true,
    autorizadoPorUserId: grant?.approverId ?? context.user.id,
    autorizadoPorUserName: grant?.approverName ?? context.user.name,
    percentualEfetivoAutorizado: percent,
  };
}

/**
 * Refuses a code that another coupon rule has. An automatic rule yields an empty code and skips
 * the search. Stored codes are in normal form, which `checked` sees to, so an exact match finds
 * them. For a new rule the id is missing, and any holder of the code counts as another.
 */
function demandOwnCoupon(context: Context, record: DescontoJson): void {
  const code = isCoupon(record) ? normalCode(record.coupon?.code) : "";
  const other = code
    ? context
        .records(DescontoSchema)
        .list({ match: { "coupon.code": code } })
        .find((candidate) => isCoupon(candidate) && candidate.id !== record.id)
    : undefined;
  if (other) throw invalid(`O cupom ${code} já é da regra "${other.nome}".`, "desconto.coupon.code");
}
// While the rule was deleted, its code may have gone to another one, so this is checked before the
// percentages.
beforeRestoring(DescontoSchema, (context, record) => {
  demandOwnCoupon(context, record);
  // Others that add up with it may have been made since: whoever switches it on again is asked for consent.
  const limit = Number(salesSettings(context).descontoMaximo ?? 0);
  // A rule with a consent keeps its state, and an inactive one reduces nothing. What remains is
  // switched off below if it exceeds the limit, instead of refusing to restore it.
  if (!limit || record.autorizadoAcimaDoTeto || !isActive(record)) return;
  if (largestPercent(context, record) + besides(context, record, record.id) > limit)
    context.records(DescontoSchema).update(record.id!, { ...record, situacao: "SITUACAO_DESCONTO_INATIVO" });
});

/**
 * Empty means no bound. The hour needs two digits, so "8:00" is refused; "24:00" passes and stands
 * for minute 1440, the end of the day.
 */
const isTime = (text = "") => !text || /^([01]\d|2[0-4]):[0-5]\d$/.test(text);

/**
 * Checks the whole record, after changes have been merged into the stored one, and returns it in
 * the form to be stored. The first broken rule throws, so later checks can rely on earlier ones.
 */
function checked(context: Context, record: DescontoJson, id?: string): DescontoJson {
  const {
    coupon,
    itens = [],
    todosOsItens,
    descontoPercentual,
    descontoValor,
    validadeAPartir,
    validadeAte,
    tipoGrupo,
    grupoId,
  } = record;
  if (!record.nome?.trim()) throw invalid("Informe o nome da regra.", "desconto.nome");
  // `discountOf` would give both, one after the other, to the same lines.
  if (descontoPercentual && descontoValor)
    throw invalid("Informe o desconto em percentual ou em valor, não os dois.", "desconto.descontoValor");
  // Exceptions name what is left out, so a rule made of them alone applies to nothing unless it is
  // for all items. They still need a target of their own.
  const included = itens.filter(({ excecao }) => !excecao);
  for (const { itemId, categoriaId } of itens)
    if (!itemId && !categoriaId)
      throw invalid("Cada item da regra precisa de um produto, um serviço ou uma categoria.", "desconto.itens");
  if (!todosOsItens && !included.length)
    throw invalid("Escolha os itens ou as categorias da regra, ou deixe valer para todos os itens.", "desconto.itens");
  // Terms of entries count as a discount just where they are used: a rule for all items ignores
  // them and needs a general one.
  const givesByEntry = !todosOsItens && included.some(hasOwnTerms);
  // Paying 3 of 3 would leave 3 - 3 = 0 free pieces. A missing quantity counts as 0 and is refused
  // too, which keeps `freePieces` from dividing by nothing.
  if (included.some(({ pagas, quantidadeMaiorQue = 0 }) => pagas && pagas >= quantidadeMaiorQue))
    throw invalid(
      'Em "Leve 3, pague 2", o número em "Pague só" precisa ser menor que "Quantidade a partir de".',
      "desconto.itens",
    );
  if (!descontoPercentual && !descontoValor && !givesByEntry)
    throw invalid("Informe o desconto da regra.", "desconto.descontoPercentual");
  if (!isTime(record.horaInicio) || !isTime(record.horaFim))
    throw invalid("Escreva o horário como 08:00.", "desconto.horaInicio");
  // Equal moments pass, and a rule with one of the dates missing stays open on that side.
  if (validadeAPartir && validadeAte && Date.parse(validadeAte) < Date.parse(validadeAPartir))
    throw invalid("A validade termina antes de começar.", "desconto.validadeAte");
  if (tipoGrupo === "TIPO_GRUPO_PESSOAS" && !grupoId)
    throw invalid("Escolha o grupo de pessoas da regra.", "desconto.grupoId");
  // The normal form is used for the comparison as well as for storing, so that later searches by
  // code find the rule.
  const code = normalCode(coupon?.code);
  if (isCoupon(record)) {
    if (!code) throw invalid("Informe o código do cupom.", "desconto.coupon.code");
    // The id goes along so that a rule being changed does not clash with its own code.
    demandOwnCoupon(context, { ...record, id, coupon: { code } });
  }
  // Count and history of uses are not taken from the record that a client sends; `answered` adds
  // them through `withUses`.
  const { usageCount: _1, usageHistory: _2, ...kept } = coupon ?? {};
  // An entry keeps an id of more than 8 characters; a shorter or missing one is replaced.
  return ofItsKind({
    ...record,
    itens: itens.map((item) => ({ ...item, id: item.id && item.id.length > 8 ? item.id : newId() })),
    coupon: { ...kept, code },
  });
}

/** Removes members without meaning, such as the coupon of an automatic rule, or empty hours. */
function ofItsKind({ coupon, horaInicio, horaFim, ...rule }: DescontoJson): DescontoJson {
  // An automatic rule gives up its coupon here, also when it was one before. Without hours,
  // `isScheduled` falls back to 00:00 and 24:00, the whole day.
  return {
    ...rule,
    ...(horaInicio && { horaInicio }),
    ...(horaFim && { horaFim }),
    ...(isCoupon(rule) && { coupon }),
  };
}

/**
 * The order decides: a rule that is switched off and also past its last day is "Inativa", not
 * "Encerrada".
 */
function stateOf(record: DescontoJson): string {
  if (!isActive(record)) return "Inativa";
  if (isOver(record)) return "Encerrada";
  return isYetToStart(record) ? "Programada" : "Ativa";
}

/**
 * The form in which rules leave this module: uses and caption are worked out for the answer, as
 * both change without the rule being stored.
 */
const answered = (context: Context, record: DescontoJson, options?: { history: boolean }): DescontoJson => ({
  ...withUses(context, ofItsKind(record), options),
  situacaoCaption: stateOf(record),
});

// The history of uses is asked for just when the request names ids, and not for a whole listing.
rule(DescontoService.method.list, (request, _context, generic) => ({
  descontoList: generic(request).descontoList?.map((record) =>
    answered(_context, record, { history: Boolean(request.ids?.length) }),
  ),
}));
rule(DescontoService.method.get, (request, context, generic) => ({
  desconto: answered(context, generic(request).desconto!),
}));

// Consent comes after the checks, so nobody is asked to approve a rule that would be refused
// anyway. The user's id and name are spread last and replace whatever the request says.
rule(DescontoService.method.create, ({ desconto = {} }, context) => {
  const { id: userId, name: userName } = context.user;
  demandLiving(context, DescontoSchema, desconto);
  const record = withConsent(context, checked(context, changed(DescontoSchema, {}, desconto)), undefined);
  return { desconto: answered(context, context.records(DescontoSchema).create({ ...record, userId, userName })) };
});

// Merges the request into the stored rule before checking, so a partial change is judged by the
// rule that results. `stored` is also needed to tell which consent still holds.
rule(DescontoService.method.update, ({ id = "", desconto = {}, updateMask }, context) => {
  const records = context.records(DescontoSchema);
  const stored = records.get(id || desconto.id || "");
  const next = checked(context, changed(DescontoSchema, stored, desconto, updateMask), stored.id);
  demandLiving(context, DescontoSchema, next, stored);
  return { desconto: answered(context, records.update(stored.id!, withConsent(context, next, stored))) };
});

// --- Queries before a sale is stored

function asSale(context: Context, criterio: CriterioJson, rules: readonly DescontoJson[]): Sale {
  // The rules go in because the categories looked up are those that matter to them.
  const categories = categoryFinder(context, rules);
  // Lines are identified by their position, since one product may stand in two lines and discounts
  // are kept by line id. A missing or zero quantity counts as one piece.
  const pieces = (criterio.itens ?? []).map(({ id = "", tipoItem, quantidade, categoriaId, valor }, index): Piece => {
    const service = tipoItem === "TIPO_ITEM_SERVICO";
    return {
      id: String(index),
      itemIds: [id],
      service,
      categoryIds: categories(id, service, categoriaId || undefined),
      quantity: Number(quantidade ?? 0) || 1,
      gross: toCents(valor),
      own: 0,
    };
  });
  const person = customerOf(context, criterio);
  const isOnline = criterio.canal === "CANAL_VENDA_LOJA_VIRTUAL";
  const { tabelaPreco } = criterio;
  // There is no document yet, so a minimal one stands in for it when the price tables are worked
  // out.
  const order = { tipo: isOnline ? "cart" : "ped", tabelaPreco, pessoa: { id: person?.id } };
  // The value given wins over the sum of the lines; 0 or a missing one falls back to the sum. It
  // decides whether a rule's least value is reached.
  return withTables(context, order, rules, {
    pieces,
    value: toCents(criterio.valorVenda) || pieces.reduce((sum, { gross }) => sum + gross, 0),
    groupId: person?.grupoId,
    channel: isOnline ? "CANAL_VENDA_LOJA_VIRTUAL" : "CANAL_VENDA_LOJA_FISICA",
    at: new Date(),
  });
}

/**
 * An id wins over the CPF or CNPJ, and one that is not found does not fall back to it. Punctuation
 * is removed from the number before the search.
 */
const customerOf = (context: Context, { clienteId, clienteCpfCnpj }: CriterioJson) => {
  const people = context.records(PersonSchema);
  return clienteId
    ? people.find(clienteId)
    : clienteCpfCnpj
      ? people.first({ match: { cpfCnpj: clienteCpfCnpj.replace(/\W/g, "") } })
      : undefined;
};

/** Also somebody who is not in the register yet, by his CPF. */
const askedCustomer = (context: Context, asked: CriterioJson) => ({
  id: customerOf(context, asked)?.id,
  cpfCnpj: asked.clienteCpfCnpj,
});

/**
 * Lists the lines that got something. The percentage is the rule's own where it is known exactly,
 * otherwise it is worked out from cents: R$ 2,50 off R$ 10 gives 25.
 */
function eligible({ rule: found, cents, shares, percents }: Found, { pieces }: Sale): DescontoElegivelJson {
  const itens = pieces
    .filter(({ id }) => shares.get(id))
    .map(({ id, itemIds, service, gross }) => ({
      itemId: itemIds[0],
      tipoItem: service ? ("TIPO_ITEM_SERVICO" as const) : ("TIPO_ITEM_PRODUTO" as const),
      percentualDesconto: percents.get(id) ?? asPercent(shares.get(id)!, gross),
      discountValue: fromCents(shares.get(id)!),
    }));
  return {
    id: found.id,
    nome: found.nome,
    todosOsItens: itens.length === pieces.length,
    percentualDesconto: found.descontoPercentual,
    itens,
    valorDesconto: fromCents(cents),
  };
}

rule(DescontoService.method.getDesconto, ({ criterio = {} }, context) => {
  const rules = activeRules(context);
  const sale = asSale(context, criterio, rules);
  // Kept apart from the rules for this customer: if none of those wins, the answer still has to
  // tell whether an offer for first purchases is waiting.
  const held = rules.filter((candidate) => holds(candidate, sale));
  const customer = askedCustomer(context, criterio);
  const best = bestOf(forCustomer(context, held, customer, criterio.pedidoId), sale);
  if (best)
    return { descontoElegivel: eligible(best, sale), precisaPrimeiraCompra: Boolean(best.rule.somentePrimeiraCompra) };
  // True if such an offer holds for the sale but it is unknown whether the customer has bought
  // before, so that identifying him may change the answer.
  const waits =
    held.some(({ somentePrimeiraCompra }) => somentePrimeiraCompra) && firstPurchase(context, customer) === "unknown";
  return { precisaPrimeiraCompra: waits };
});

rule(DescontoService.method.validateCoupon, ({ code = "", criterio = {}, cpfCnpj, temDescontoAplicado }, context) => {
  if (!normalCode(code)) return { valid: false, message: "Informe o código do cupom." };
  let coupon: DescontoJson;
  try {
    coupon = demandCoupon(context, code);
  } catch (refusal) {
    // A refused code is an answer, with its message for the customer. Other errors go on to the
    // caller.
    if ((refusal as { code?: string }).code !== "INVALID_ARGUMENT") throw refusal;
    return { valid: false, message: (refusal as Error).message };
  }
  const asked = { ...criterio, clienteCpfCnpj: criterio.clienteCpfCnpj || cpfCnpj };
  const rules = activeRules(context);
  // The coupon is not among the automatic offers that may win, but its entries need their
  // categories and tables too.
  const sale = asSale(context, asked, [...rules, coupon]);
  const customer = askedCustomer(context, asked);
  // Sent with refusals as well, from here on.
  const facts = {
    cupomId: coupon.id,
    cumulativo: coupon.cumulativo,
    precisaPrimeiraCompra: coupon.somentePrimeiraCompra,
  };
  // The terms of the coupon come first, then its uses; the first problem found is the one
  // reported.
  const problem =
    couponProblem(context, coupon, sale, customer, criterio.pedidoId) ||
    usedUp(context, coupon, {
      orderId: criterio.pedidoId ?? "",
      clientId: customer.id,
      clientCpfCnpj: asked.clienteCpfCnpj,
    });
  if (problem) return { ...facts, valid: false, message: problem };
  // Automatic offers are worked out just if the caller says that the sale has a discount.
  // Otherwise `combine` gets none to weigh the coupon against.
  const best = temDescontoAplicado
    ? bestOf(
        forCustomer(
          context,
          rules.filter((candidate) => holds(candidate, sale)),
          customer,
          criterio.pedidoId,
        ),
        sale,
      )
    : undefined;
  const { coupon: found, reason } = combine(best, coupon, sale.pieces);
  if (!found) return { ...facts, valid: false, message: reason };
  return {
    ...facts,
    valid: true,
    message: `Cupom ${coupon.coupon?.code} aplicado.`,
    descontoElegivel: eligible(found, sale),
  };
});

rule(DescontoService.method.getDescontosProdutos, ({ produtos = [], clienteId, canal }, context) => {
  // A fixed amount applies once to the whole sale, so it is not shown with a product.
  const rules = activeRules(context).filter(({ descontoValor }) => !descontoValor);
  if (!rules.length) return { descontos: [] };
  const products = context.records(ProdutoSchema);
  // Each product is tried as a sale of its own with one piece. "Leve 3, pague 2" therefore does
  // not show up: one piece does not reach the quantity of 3.
  const found = produtos.flatMap(({ produtoId = "", variationProductId, categoriaId, tipoItem, valor: asked }) => {
    const product = tipoItem === "TIPO_ITEM_SERVICO" ? undefined : products.find(produtoId);
    // The price asked about wins, then the product's selling price, then the service's. Without a
    // price there is nothing to reduce, and the product is left out of the answer.
    const valor =
      Number(asked) ||
      (product ? precoDeVenda(product) : Number(context.records(ServicoSchema).find(produtoId)?.valorUnitario ?? 0));
    if (!valor) return [];
    const { pieces, ...rest } = asSale(
      context,
      { clienteId, canal, itens: [{ id: produtoId, tipoItem, categoriaId, quantidade: 1, valor }] },
      rules,
    );
    // An entry may name the product or its variation, so the line carries both ids.
    const sale = {
      ...rest,
      pieces: pieces.map((piece) => ({
        ...piece,
        itemIds: [produtoId, ...(variationProductId ? [variationProductId] : [])],
      })),
    };
    const best = bestOf(
      forCustomer(
        context,
        rules.filter((candidate) => holds(candidate, sale)),
        { id: clienteId },
      ),
      sale,
    );
    return best
      ? [
          {
            produtoId,
            percentualDesconto: best.percents.get(pieces[0].id) ?? asPercent(best.cents, toCents(valor)),
            valorDesconto: fromCents(best.cents),
            descontoId: best.rule.id,
            descontoNome: best.rule.nome,
          },
        ]
      : [];
  });
  return { descontos: found };
});

// --- Uses of coupons

const buyerOf = (context: Context, order: PedidoJson) => ({
  orderId: order.id!,
  clientId: order.pessoa?.id,
  clientCpfCnpj: order.pessoa?.cpfCnpj,
  earlier: earlierDocuments(order, (id) => orders(context).find(id)),
});

const useOf = ({ numero, valorTotal, cupomAplicado }: PedidoJson) => ({
  orderNumber: String(numero ?? ""),
  orderValue: valorTotal,
  discountValue: cupomAplicado?.valor,
});

/** Id of the coupon whose use the document counts. Carts count none, since many are abandoned. */
const counts = (order: PedidoJson | undefined) =>
  (order && order.tipo !== "cart" && order.cupomAplicado?.cupomId) || "";

/** The document's coupon, even if it was deleted: when restored, it still has its uses. */
function couponOf(context: Context, order: PedidoJson | undefined): DescontoJson | undefined {
  // Documents without a counted coupon, carts among them, yield an empty id and thus no rule.
  const [records, id] = [context.records(DescontoSchema), counts(order)];
  return id ? (records.find(id) ?? records.hidden({ ids: [id] })[0]?.data) : undefined;
}

/** Whether the buyer has an open Pix code or boleto for the cart, by which he was promised the price. */
const isPromised = (context: Context, { convertidoDeId }: PedidoJson): boolean =>
  Boolean(convertidoDeId) &&
  context
    .records(TransactionSchema)
    .exists({ match: { originId: convertidoDeId, status: "TRANSACTION_STATUS_PENDING" } });

/** Whether cancelling the document releases the use; always for quotes, which are no purchase, and for merged ones, whose parts go on. */
const returnsUse = ({ coupon }: DescontoJson, order: PedidoJson): boolean =>
  Boolean(coupon?.releaseOnCancel) || order.tipo === "orc" || mergedParts(order).length > 0;

/** Whether the document was reopened because the one made of it has ended and released the use: then it counts the use again. */
const isOpenAgain = (context: Context, { convertidoParaId }: PedidoJson, before: PedidoJson | undefined): boolean =>
  before?.situacao === "USADO EM MESCLAGEM" ||
  (Boolean(before?.convertidoParaId && !convertidoParaId) &&
    !hasUse(context, counts(before), before!.convertidoParaId!));

// Hands the discount functions to the code for orders, and keeps the uses of coupons in step with
// each stored document. A use belongs to one document: when a quote becomes an order, the order
// counts it and the quote gives it up.
joinSales("discounts", {
  discount: applyDiscounts,
  apart: costsOtherwise,
  /** Releases the uses of merged documents; the new one counts its own. */
  merged: (context, sources) => {
    for (const source of sources) if (counts(source)) releaseUse(context, counts(source), source.id!);
  },
  /** Counts the use of the document's coupon, and releases that of a removed one. */
  stored: (context, order, before) => {
    const [now, known] = [counts(order), counts(before)];
    if (!now && !known) return;
    // Comes before the search for the present coupon, so that the old use is also returned when
    // the document has no coupon any more.
    if (known && known !== now) releaseUse(context, known, order.id!);
    const coupon = couponOf(context, order);
    if (!coupon) return;
    // Releases on the step into cancellation, not on later changes of a cancelled document, and
    // leaves before anything is counted.
    if (order.situacao === "CANCELADO") {
      if (before?.situacao !== "CANCELADO" && returnsUse(coupon, order)) releaseUse(context, now, order.id!);
      return;
    }
    // The document made from the quote counts the use now.
    if (order.convertidoParaId) return void releaseUse(context, now, order.id!);
    const isBack = isOpenAgain(context, order, before);
    // Counts when the coupon is new, the total has changed or the document is open again; storing
    // a mere remark changes nothing. Merged documents are skipped, as `merged` has released their
    // uses. The last argument lets the use pass the limit.
    if (order.situacao !== "USADO EM MESCLAGEM" && (isBack || now !== known || order.valorTotal !== before?.valorTotal))
      countUse(context, coupon, buyerOf(context, order), useOf(order), isBack || isPromised(context, order));
  },
});

/** Deleting a document releases its use; restoring it counts the use again, even beyond the limit. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || (action !== "DELETE" && action !== "RESTORE")) return;
  const order = store.get(typeName, org, id)?.data as PedidoJson | undefined;
  const context = new Context(store, { orgId: org });
  const coupon = couponOf(context, order);
  if (!coupon) return;
  // Deleting releases whatever the document's state. Restoring counts again just for pending and
  // closed ones, so a cancelled document does not take a use back.
  if (action === "DELETE") releaseUse(context, coupon.id!, id);
  else if (order!.situacao === "PENDENTE" || order!.situacao === "FECHADO")
    countUse(context, coupon, buyerOf(context, order!), useOf(order!), true);
});

const withCode = (context: Context, id: string, cupomCodigo: string): PedidoJson =>
  changeOrder(context, id, (order) => {
    // Comes before the demand for an open document, so repeating the same code on a closed one
    // succeeds without changing it. An empty code removes the coupon.
    if (normalCode(order.cupomCodigo) === normalCode(cupomCodigo)) return order;
    demandOpen(order);
    return withDiscounts(context, { ...order, cupomCodigo }, order);
  });

/** Who has used a coupon is for those who see the rules. */
const withoutBuyers = (context: Context, { coupon, ...rest }: DescontoJson): DescontoJson => ({
  ...rest,
  coupon: context.can("vendas.desconto.consulta") ? coupon : { ...coupon, usageHistory: [] },
});

rule(
  DescontoService.method.useCoupon,
  ({ code = "", orderId = "", clientId, clientCpfCnpj, orderNumber, orderValue, discountValue }, context) =>
    context.transaction(() => {
      if (!orderId) throw invalid("Informe o pedido que usa o cupom.", "orderId");
      const coupon = demandCoupon(context, code);
      // For an order that is known here, the code is put on it and `stored` counts the use when it
      // is saved. Counting here as well would do it twice.
      if (orders(context).find(orderId)) withCode(context, orderId, coupon.coupon!.code!);
      else {
        // Other programs have sales of their own; a colleague who names one that is not there only uses the coupon up.
        context.demand("vendas.desconto.altera");
        countUse(context, coupon, { orderId, clientId, clientCpfCnpj }, { orderNumber, orderValue, discountValue });
      }
      // Read after the use was counted, so that it is included below.
      const desconto = answered(context, coupon);
      // A limit of 0 means none; with a limit of 5, the fifth use makes `wasExhausted` true. The
      // use is looked up before `withoutBuyers` empties the history, so the caller sees his own.
      // It is missing for a cart, which counts none.
      const { usageLimit = 0, usageCount = 0, usageHistory = [] } = desconto.coupon!;
      return {
        desconto: withoutBuyers(context, desconto),
        wasExhausted: usageLimit > 0 && usageCount >= usageLimit,
        usage: usageHistory.find((use) => use.orderId === orderId),
      };
    }),
);

rule(DescontoService.method.releaseCoupon, ({ code = "", orderId = "" }, context) =>
  context.transaction(() => {
    const coupon =
      couponByCode(context, code) ??
      context.records(DescontoSchema).first({ match: { "coupon.code": normalCode(code) } });
    if (!coupon) throw notFound(`O cupom "${code.trim()}" não existe mais.`);
    const order = orders(context).find(orderId);
    const isGone = order?.situacao === "CANCELADO" || order?.situacao === "USADO EM MESCLAGEM";
    // The document is live and counts this very coupon. Then the code has to leave it too, or the
    // next change of its total would count the use again.
    const isCarried = counts(order) === coupon.id && !isGone;
    if (isCarried) withCode(context, orderId, "");
    // True also if there is no such document, so that uses of sales kept elsewhere can be
    // returned. A closed one keeps its use, and so does a merged one.
    const isStanding = !isGone && order?.situacao !== "FECHADO";
    const mayReturn = isStanding || (order?.situacao === "CANCELADO" && returnsUse(coupon, order));
    // If the code was taken off the document, its use went with it, and `releaseUse` is not called
    // again.
    const released = isCarried || (mayReturn && releaseUse(context, coupon.id!, orderId));
    return { desconto: withoutBuyers(context, answered(context, coupon)), released };
  }),
);
