/** Changes many products at once. */
import { ProdutoSchema, type ProdutoJson, type VariationEntryJson } from "#schema/produto/produto_pb.js";
import {
  ProdutoService,
  type AlteracoesConjuntasRequestJson,
  type AlteraPrecoRequestJson,
  type ReprecificacaoJson,
} from "#schema/produto/service_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { round, scalePrice } from "../../../src/core/money/money.ts";
import {
  calculaPrecos,
  custoComMargem,
  lucroDaMargemSobreVenda,
  precoAprazo,
  type Prices,
} from "../../../src/modules/products/shared/costs.ts";
import { priceMembers } from "../../../src/modules/products/shared/prices.ts";
import { inReaderThread } from "../../core/threads.ts";
import { goneOf } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, naming, Refusal } from "../../core/errors.ts";
import { inPieces, inPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { saleRates } from "../tax/shared/profiles.ts";
import { listProducts, questionOf } from "./products.rules.ts";
import { categoriesWithin } from "./shared/categoryPaths.ts";
import { storeProduct } from "./storing.ts";

/** Applies new costs and margins; without a percentage, the product keeps its own. */
function withMargins(product: ProdutoJson, changes: ReprecificacaoJson): ProdutoJson {
  const { margemSobreVenda, reajusteCustoPercentual, margemComissao } = changes;
  const profit =
    changes.margemLucro ??
    (margemSobreVenda === undefined ? undefined : round(lucroDaMargemSobreVenda(margemSobreVenda)));
  const base = product.precoCusto || product.precoUltimaCompra || 0;
  const precoCusto =
    reajusteCustoPercentual && base ? scalePrice(base, 1 + reajusteCustoPercentual / 100) : product.precoCusto;
  const commission = margemComissao ?? product.margemComissao ?? 0;
  const follows = margemComissao !== undefined || (reajusteCustoPercentual && commission);
  return {
    ...product,
    precoCusto,
    margemComissao: commission,
    custoComissao: follows ? round(((precoCusto || base) * commission) / 100) : product.custoComissao,
    margemLucro: profit ?? product.margemLucro,
    margemCusto: changes.margemCusto ?? product.margemCusto,
    margemOutrasDespesas: changes.margemOutrasDespesas ?? product.margemOutrasDespesas,
    margemLucroAprazo: changes.margemLucroAprazo ?? product.margemLucroAprazo,
    margemDescontoAtacado: changes.margemDescontoAtacado ?? product.margemDescontoAtacado,
  };
}

const priceKinds = Object.keys(priceMembers) as (keyof typeof priceMembers)[];

/**
 * The cash price on top of the cost. Without a margin it changes in proportion, so that it does not fall to the cost. So does one that was raised
 * otherwise since its margin was set, and one that was lowered if it would rise by the margin though the cost has fallen.
 */
function cashPrice(
  stored: ProdutoJson,
  margemLucro: number,
  isGiven: boolean,
  { cost, taxes }: { cost: number; taxes: object },
): number {
  const { valorUnitario: today = 0 } = stored;
  const before = custoComMargem(stored, 4) || cost;
  const byMargin = (custo: number) => calculaPrecos({ custo, margemLucro, ...taxes }, today).avista;
  const price = byMargin(cost);
  const isUsual = cost === before || (byMargin(before) >= today && (price - today) * (cost - before) >= 0);
  return isGiven || (margemLucro && (!today || isUsual)) ? price : scalePrice(today, cost / before);
}

/**
 * The new prices on top of the cost. Credit and wholesale follow the cash price by their own percentage, else they stay as far from it as they
 * are: without one, no profit is added a second time.
 */
function pricesFor(
  stored: ProdutoJson,
  { margemLucro = 0, margemLucroAprazo, margemDescontoAtacado = 0 }: ProdutoJson,
  changes: ReprecificacaoJson,
  { cost, taxes }: { cost: number; taxes: object },
): Prices {
  const { valorUnitario: today, precoVendaAprazo, precoVendaAtacado = 0 } = stored;
  const isProfitGiven = changes.margemLucro !== undefined || changes.margemSobreVenda !== undefined;
  const avista = cashPrice(stored, margemLucro, isProfitGiven, { cost, taxes });
  const percents = { acrescimo: margemLucroAprazo, lucro: margemLucro };
  return {
    avista,
    // Who has typed 0 % wants the cash price.
    aprazo:
      changes.margemLucroAprazo === 0
        ? avista
        : precoAprazo(avista, percents, { avista: today, aprazo: precoVendaAprazo }),
    atacado:
      margemDescontoAtacado || changes.margemDescontoAtacado === 0
        ? scalePrice(avista, 1 - margemDescontoAtacado / 100, today)
        : scalePrice(precoVendaAtacado, today ? avista / today : 1),
  };
}

/** Recalculates prices from the cost; nothing without one. Variations with own prices change in proportion to their parent. */
function repriced(
  stored: ProdutoJson,
  product: ProdutoJson,
  changes: ReprecificacaoJson,
  taxesOf: ReturnType<typeof saleRates>,
): ProdutoJson | undefined {
  const cost = custoComMargem(product, 4);
  if (!cost) return undefined;
  const { variations = {} } = product;
  const prices = pricesFor(stored, product, changes, { cost, taxes: taxesOf(product) });
  const moved = (entry: VariationEntryJson): VariationEntryJson => {
    const own = priceKinds.flatMap((kind) => {
      // Where the product has no such price, its cash price holds.
      const like = stored[priceMembers[kind]] ? kind : "avista";
      const [price, before] = [entry[priceMembers[kind]], stored[priceMembers[like]]];
      return price && before ? [[priceMembers[kind], scalePrice(price, prices[like] / before)]] : [];
    });
    return { ...entry, ...Object.fromEntries(own) };
  };
  return {
    ...product,
    ...Object.fromEntries(priceKinds.map((kind) => [priceMembers[kind], prices[kind]])),
    variations: Object.fromEntries(Object.entries(variations).map(([key, entry]) => [key, moved(entry)])),
  };
}

function changedProduct(product: ProdutoJson, request: AlteracoesConjuntasRequestJson): ProdutoJson {
  const { fabricante, categoria, impressora, unidade, situacao, fracionavel, naoFracionavel, reprecificacao } = request;
  const next: ProdutoJson = {
    ...product,
    ...(fabricante?.id && { fabricanteId: fabricante.id, fabricanteNome: fabricante.nome }),
    ...(categoria?.id && { categoriaId: categoria.id, categoriaNome: categoria.nome }),
    ...(impressora?.id && { impressoraId: impressora.id }),
    ...(unidade && { un: unidade }),
    ...(situacao && { situacao }),
    ...((fracionavel || naoFracionavel) && { isFracionavel: Boolean(fracionavel) }),
  };
  return reprecificacao ? withMargins(next, reprecificacao) : next;
}

/** Changes own costs of variations by the same percentage as that of their product. */
function ownCosts(context: Context, { precoCusto, variations = {} }: ProdutoJson, percent = 0): Map<string, number> {
  const children = Object.values(variations).map(({ id = "" }) => context.records(ProdutoSchema).find(id) ?? {});
  const own = percent ? children.filter((child) => child.precoCusto && child.precoCusto !== precoCusto) : [];
  return new Map(own.map(({ id, precoCusto: cost }) => [id!, scalePrice(cost, 1 + percent / 100)]));
}

/** Answers nothing for a deleted product. */
const changeProducts = inPieces(
  "products",
  "Alteração conjunta de produtos",
  (context, request: AlteracoesConjuntasRequestJson) => {
    const { filtro, reprecificacao } = request;
    const named = new Set(filtro?.ids);
    const taxesOf = saleRates(context);
    return (id): { withoutCost?: string } | undefined => {
      const stored = context.records(ProdutoSchema).find(id);
      // A variation changes with its parent.
      if (!stored || named.has(stored.variation?.parentId ?? "")) return stored && {};
      const next = changedProduct(stored, request);
      const priced = reprecificacao?.recalcularPrecos ? repriced(stored, next, reprecificacao, taxesOf) : next;
      const costs = ownCosts(context, stored, reprecificacao?.reajusteCustoPercentual);
      naming(stored.nome!, () => {
        storeProduct(context, stored, priced ?? next);
        for (const [childId, precoCusto] of costs) {
          const child = context.records(ProdutoSchema).get(childId);
          storeProduct(context, child, { ...child, precoCusto });
        }
      });
      return { withoutCost: priced ? undefined : stored.nome };
    };
  },
  { eachAlone: true },
);

/** Chosen ones without a price that could move, neither of their own nor in a variation. */
const unpricedOf = (context: Context, chosen: readonly string[] = [], priced: readonly string[]): string[] => {
  const moved = new Set(priced);
  const left = chosen.filter((id) => !moved.has(id));
  return left.flatMap((id) => {
    const { nome, variations = {} } = context.records(ProdutoSchema).find(id) ?? {};
    const isMoved = Object.values(variations).some((own) => moved.has(own.id ?? ""));
    return nome && !isMoved ? `${nome} não tem este preço.` : [];
  });
};

type PriceMember = (typeof priceMembers)[keyof typeof priceMembers];

/** So many days ago, and in so many products, two people may have changed prices after the same list. */
const [SAME_LIST, MANY] = [7 * 86_400_000, 50];

interface Change {
  members: readonly (PriceMember | "precoCusto")[];
  percentual: number;
}

/** When a cost or price of a product became what it is by just this change, if that was lately. */
function changedSo(context: Context, id: string, { members, percentual }: Change): string | undefined {
  const [now, ...earlier] = context.records(ProdutoSchema).versions(id);
  const moments = members.flatMap((member) => {
    const priceIn = ({ data }: { data: unknown }) => (data as ProdutoJson)[member] ?? 0;
    const place = earlier.findIndex((version) => priceIn(version) !== priceIn(now!));
    const before = earlier[place];
    const isSo = before && scalePrice(priceIn(before), 1 + percentual / 100) === priceIn(now!);
    return isSo ? (earlier[place - 1] ?? now!).at : [];
  });
  return moments.find((at) => Date.now() - Date.parse(at) < SAME_LIST);
}

/** A supplier's list raises costs and prices once, though the owner and whoever helps him both have it. */
function demandOnce(context: Context, ids: readonly string[], change: Change): void {
  const asked = ids.slice(0, MANY);
  const [last, ...others] = asked.flatMap((id) => changedSo(context, id, change) ?? []);
  if (!last || others.length + 1 <= asked.length / 2) return;
  throw new Refusal(
    409,
    "PRECO_ALTERADO",
    `Estes preços já mudaram ${quantityText(change.percentual)}% em ${formatDatetime(last, "DD/MM, às HH:mm")}, e mudariam mais uma vez.`,
  );
}

rule(ProdutoService.method.alteracoesConjuntas, async (request, context) => {
  const { filtro, fracionavel, naoFracionavel, reprecificacao } = request;
  if (!filtro?.ids?.length) throw invalid("Adicione ao menos um produto à lista antes de continuar.", "filtro.ids");
  if (fracionavel && naoFracionavel)
    throw invalid("Escolha entre tornar fracionável e não fracionável.", "naoFracionavel");
  const { reajusteCustoPercentual = 0, margemSobreVenda = 0, margemLucro } = reprecificacao ?? {};
  if (reajusteCustoPercentual <= -100) {
    throw invalid(
      "Uma redução de 100% ou mais deixaria os produtos sem custo.",
      "reprecificacao.reajusteCustoPercentual",
    );
  }
  if (margemLucro === undefined && margemSobreVenda >= 100) {
    throw invalid("A margem sobre a venda deve ser menor que 100%.", "reprecificacao.margemSobreVenda");
  }
  const ids = [...new Set(filtro.ids)];
  const members = reprecificacao?.recalcularPrecos
    ? (["precoCusto", "valorUnitario"] as const)
    : (["precoCusto"] as const);
  if (reajusteCustoPercentual && !request.maisUma)
    demandOnce(context, ids, { members, percentual: reajusteCustoPercentual });
  const { results, refused } = await changeProducts(context, ids, request);
  const found = results.filter((result) => result !== undefined);
  return {
    quantidadeAlterada: found.length,
    status: `${found.length} produto(s) alterado(s).${refused.length ? ` Sem alteração: ${refused.length}. ${refused[0].message}` : ""}`,
    produtosSemCusto: found.flatMap(({ withoutCost }) => withoutCost ?? []),
    produtosSemAlteracao: [
      ...refused.map(({ message }) => message),
      ...(found.length < results.length ? goneOf(context, ProdutoSchema, ids, "Um produto") : []),
    ],
  };
});

type Selection = Pick<AlteraPrecoRequestJson, "fabricante" | "categoria" | "descricao" | "ids"> & {
  members: PriceMember[];
};

/** Change variations before their parent, which keeps a copy of their prices. */
const findPriced = inReaderThread(
  "products with a price",
  async (context, { fabricante, categoria, descricao, members, ids: named = [] }: Selection) => {
    // Include the variations of chosen products.
    const ids = (named.length ? listProducts(context, { ids: named }) : []).flatMap(({ id, variations = {} }) => [
      id!,
      ...Object.values(variations).flatMap((own) => own.id || []),
    ]);
    if (named.length && !ids.length) return [];
    const { query } = questionOf({
      ids,
      fabricanteId: fabricante,
      categoriaIds: categoria ? categoriesWithin(context, [categoria]) : [],
      includeVariationChildren: true,
      // Only the names: a search also finds what the same maker makes, or what goes with it.
      filter: {
        conditions: (descricao?.match(/\S+/g) ?? []).map((value) => ({
          fieldName: "nome",
          operator: "CONTAINS",
          value,
        })),
      },
    });
    const [children, others]: string[][] = [[], []];
    // A small company has no thread for it.
    await inPortions(context.records(ProdutoSchema).iterate(query), (product) => {
      if (members.some((member) => product[member]))
        (product.variation?.parentId ? children : others).push(product.id!);
    });
    return [...children, ...others];
  },
);

interface PriceChange {
  members: PriceMember[];
  percentual: number;
}

const changePrices = inPieces(
  "prices",
  "Alteração de preços",
  (context, { members, percentual }: PriceChange) =>
    (id) => {
      const stored = context.records(ProdutoSchema).find(id);
      const raised = Object.fromEntries(
        members.flatMap((member) =>
          stored?.[member] ? [[member, scalePrice(stored[member], 1 + percentual / 100)]] : [],
        ),
      );
      if (stored) naming(stored.nome!, () => storeProduct(context, stored, { ...stored, ...raised }));
      return Boolean(stored);
    },
  { eachAlone: true },
);

rule(ProdutoService.method.alteraPreco, async (request, context) => {
  const { tipoPrecoAlterar = "", percentual = 0, maisUma, ...selection } = request;
  const members = priceKinds
    .filter((kind) => tipoPrecoAlterar === "todos" || kind === tipoPrecoAlterar)
    .map((kind) => priceMembers[kind]);
  if (!members.length) throw invalid("Escolha o preço que muda: à vista, a prazo ou atacado.", "tipoPrecoAlterar");
  if (!percentual) throw invalid("Informe o percentual da alteração.", "percentual");
  if (percentual <= -100) throw invalid("Uma redução de 100% ou mais deixaria os produtos sem preço.", "percentual");
  const ids = await findPriced(context, { ...selection, members });
  if (!ids.length) throw invalid("Nenhum produto com este preço corresponde à escolha.");
  if (!maisUma) demandOnce(context, ids, { members, percentual });
  const { results, refused } = await changePrices(context, ids, { members, percentual });
  return {
    sucesso: true,
    quantidadeAlterada: results.filter(Boolean).length,
    produtosSemAlteracao: [
      ...refused.map(({ message }) => message),
      ...unpricedOf(context, selection.ids, ids),
      ...goneOf(context, ProdutoSchema, selection.ids ?? [], "Um produto"),
    ],
  };
});
