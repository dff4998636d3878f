/** Accepts a supplier's note: products, stock, prices and payables change in one transaction. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { type NfeDuplicataJson, type NfeJson, NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { AceitaNotaEntradaRequestJson } from "#schema/nfe/service_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { lineTotal, round, sum, toCents, type Decimal } from "../../../../src/core/money/money.ts";
import { isFuel } from "../../../../src/modules/forecourt/shared/fuel.ts";
import { isKit } from "../../../../src/modules/products/shared/composition.ts";
import { settledCategory } from "../../../../src/modules/products/shared/categories.ts";
import { precoAprazo, precoPeloCusto } from "../../../../src/modules/products/shared/costs.ts";
import { precoDeVenda } from "../../../../src/modules/products/shared/prices.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import {
  isBilledBefore,
  isGift,
  isGiven,
  isOnlyLent,
  isService,
  isWorkedIn,
  itemSemEstoque,
  lowersDebt,
  motivoSemEstoque,
  paperNature,
  SALE_RETURN,
  STOCK_EVENT,
  SUPPLIER_ENTRY,
} from "../../../../src/modules/nfe/shared/codes.ts";
import { acceptedOn, UNDONE } from "../../../../src/modules/nfe/shared/acceptedOn.ts";
import { isPriceless, stockQuantity, unitCost } from "../../../../src/modules/nfe/shared/unitCost.ts";
import { demandOwnWork } from "../../../core/colleagues.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { callRuleNow } from "../../../core/rules.ts";
import { assetPlaces, purchasePlaces, usualPlaces } from "../../cash/shared/usualPlaces.ts";
import { changeProduct, recallLastPrices } from "../../products/shared/change.ts";
import { parentOf } from "../../products/shared/prices.ts";
import { forgetUndone, type StockLine } from "../../stock/shared/moveStock.ts";
import { broughtBills } from "../../titles/shared/brought.ts";
import { setOffByNote, takeBackNotesSetOff } from "../../titles/shared/owedBack.ts";
import {
  dateBack,
  forgetTakenBack,
  gatheredBy,
  keepTitle,
  likeTitle,
  makeTitles,
  takeBackTitles,
  titleLabel,
  titles,
  titlesOf,
} from "../../titles/shared/titles.ts";
import { entryOperation } from "../../tax/shared/tables.ts";
import { giveBarcodes, goodsOf, newBarcode, sharedCodes, takeBackBarcode } from "../barcodes.ts";
import { billingConsigned } from "./consigned.ts";
import { asIssued, differencesFrom, saleTaxes } from "./incoming.ts";
import { issuerOf } from "./issuer.ts";
import { asCancelled, isCancelledByIssuer } from "./issuerCancelled.ts";
import { keepNote, labelOf, noteEvent, noteOf, notes } from "./notes.ts";
import { readNote } from "../reading.ts";
import { demandNoReturn } from "./returns.ts";
import { documentOf, enteredBefore, receiveStock, returnStock } from "./stock.ts";
import {
  PURCHASE,
  purchasesNamed,
  settleEarlierPapers,
  supplierPapersOf,
  withoutSupplierCredit,
  withSupplierCredit,
} from "./supplierCredits.ts";
import { takeOutTakenBack } from "./takenBack.ts";
import { readXmlFile } from "./xmlFiles.ts";

const staysOut = (item: NfeProdutoJson, natureza: string) => Boolean(itemSemEstoque(item, natureza));

const marginOf = (context: Context, item: NfeProdutoJson, product: ProdutoJson, usual: number): number => {
  const category = settledCategory(item.categoriaId || product.categoriaId, (id) =>
    context.records(CategoriaSchema).find(id),
  );
  if (Number(item.margemLucro) || Number(item.vendaPrecoAvista)) return Number(item.margemLucro ?? 0);
  // The pumps' prices follow the market, and not what the shop beside them earns.
  const isPumped = isFuel(product) && Number(product.valorUnitario) > 0;
  return Number(product.margemLucro) || Number(category?.margemLucroPadrao) || (isPumped ? 0 : usual);
};

interface Terms extends AceitaNotaEntradaRequestJson {
  naturezaOperacao: string;
  usualMargin: number;
  isSimples: boolean;
}

/**
 * Sets cost and price of the product. A lower price is set only by a person, never by an old purchase, and what was not sold to the company changes
 * neither.
 */
function priced(context: Context, item: NfeProdutoJson, product: ProdutoJson, usualMargin: number): NfeProdutoJson {
  const known = isPriceless(item) ? product.precoCusto : 0;
  const cost = Number(item.custo) || known || Number(item.custoUnitario) || unitCost(item);
  const margin = marginOf(context, item, product, usualMargin);
  const parent = parentOf(context, product);
  const today = precoDeVenda(product, "avista", parent);
  const keepsPrice = isPriceless(item) && today > 0;
  // Products without a price, such as ingredients, get none by being bought.
  const usual =
    keepsPrice || (product.insumo && !today)
      ? today
      : Math.max(precoPeloCusto(cost, margin, item.custoIcmsAliquota, item.custoIpiAliquota, today).preco, today);
  const vendaPrecoAvista = Number(item.vendaPrecoAvista) || usual;
  const acrescimo = Number(item.vendaMargemAprazo) || Number(product.margemLucroAprazo);
  const onCredit = product.precoVendaAprazo || parent?.precoVendaAprazo;
  const next: NfeProdutoJson = {
    ...item,
    custo: cost,
    margemLucro: margin,
    vendaPrecoAvista,
    vendaPrecoAprazo:
      Number(item.vendaPrecoAprazo) ||
      Math.max(
        keepsPrice
          ? 0
          : precoAprazo(vendaPrecoAvista, { acrescimo, lucro: margin }, { avista: today, aprazo: onCredit }),
        product.precoVendaAprazo ?? 0,
      ),
    vendaPrecoAtacado: Number(item.vendaPrecoAtacado) || Number(product.precoVendaAtacado ?? 0),
    vendaPrecoAvistaAnterior: today,
    vendaPrecoAprazoAnterior: product.precoVendaAprazo || parent?.precoVendaAprazo,
    vendaPrecoAtacadoAnterior: product.precoVendaAtacado || parent?.precoVendaAtacado,
    entradaPrecoCalculado: !Number(item.vendaPrecoAvista),
  };
  // Shops print new price tags by this.
  const isNew = (member: PriceMember) =>
    Number(next[PRICES[member]]) > 0 && next[PRICES[member]] !== next[`${PRICES[member]}Anterior`];
  return { ...next, entradaAlteracaoPreco: priceMembers.some(isNew) };
}

/** Fills in a missing NCM, without which the product cannot be sold with a note. */
function completeNcm(context: Context, item: NfeProdutoJson, product: ProdutoJson): string | undefined {
  // The fiscal data of variations are those of their parent.
  const owner = parentOf(context, product) ?? product;
  const category = owner.categoriaId ? context.records(CategoriaSchema).find(owner.categoriaId) : undefined;
  const ncm = owner.ncm || category?.ncm || !/^\d{8}$/.test(item.ncm ?? "") ? "" : item.ncm;
  if (ncm) changeProduct(context, owner.id, { ncm, cest: owner.cest || item.codigoCest });
  return ncm;
}

/** Removes codes that the acceptance had set, unless they were changed since: the item may have been linked to the wrong product. */
function takeBackCodes(context: Context, { produtos = [] }: NfeJson): void {
  for (const item of produtos) {
    const { produtoId = "", variationProductId, entradaNcm, codigoCest } = item;
    const product = context.records(ProdutoSchema).find(variationProductId || produtoId);
    if (!product) continue;
    const owner = parentOf(context, product) ?? product;
    takeBackBarcode(context, item, owner === product ? [product] : [product, owner]);
    if (!entradaNcm || owner.ncm !== entradaNcm) continue;
    changeProduct(context, owner.id, { ncm: "", cest: owner.cest === codigoCest ? "" : owner.cest });
  }
}

/** Creates products for items without one. Several items of the same goods, such as two batches, become one product. */
function registerMissing(context: Context, items: readonly NfeProdutoJson[], natureza: string): NfeProdutoJson[] {
  const entering = new Set(items.filter((item) => !staysOut(item, natureza)));
  const shared = sharedCodes([...entering]);
  const made = new Map<string, ProdutoJson>();
  return items.map((item) => {
    if (item.produtoId || !entering.has(item)) return item;
    const un = item.conversaoUn || item.un;
    const goods = `${goodsOf(item)} ${un}`;
    const produto =
      made.get(goods) ?? register(context, { ...item, conversaoUn: un }, newBarcode(context, item, shared));
    made.set(goods, produto);
    return {
      ...item,
      ...saleTaxes(context, produto),
      produtoId: produto.id,
      produtoNome: produto.nome,
      conversaoUn: un,
      entradaCadastraProduto: true,
      entradaVinculadoPor: "Cadastrado no aceite",
    };
  });
}

function register(context: Context, item: NfeProdutoJson, codigoBarra: string): ProdutoJson {
  const {
    produtoNomeNfe: nome,
    conversaoUn: un,
    ncm,
    codigoCest: cest,
    codigoAnp,
    composicaoGlp,
    origensCombustivel,
    categoriaId,
    categoriaNome,
    cprodAnvisa = "",
    rastro = [],
  } = item;
  const [precoCusto, dadosFiscais] = [unitCost(item), { icmsOrigem: item.impostos?.icms?.origem }];
  // Medicines are tracked by batches, which notes must name.
  const medicine = cprodAnvisa && {
    registroMs: /^\d+$/.test(cprodAnvisa) ? cprodAnvisa : "",
    hasBatchControl: rastro.length > 0,
  };
  const produto = {
    nome,
    un,
    codigoBarra,
    ncm,
    cest,
    codigoAnp,
    composicaoGlp,
    origensCombustivel,
    categoriaId,
    categoriaNome,
    precoCusto,
    precoUltimaCompra: precoCusto,
    dadosFiscais,
    ...medicine,
  };
  return callRuleNow(ProdutoService.method.create, { produto }, context).produto!;
}

function updateProduct(
  context: Context,
  item: NfeProdutoJson,
  product: ProdutoJson,
  withPrices: boolean,
  typed: NfeProdutoJson,
  isForAll: boolean,
): void {
  const parent = parentOf(context, product);
  // Derived prices stay so: those from the parent product, or from the cash price.
  const settled = (member: PriceMember, price = 0, cash = 0) => {
    const today = product[member] || parent?.[member] || cash;
    const isTyped = Number(typed[PRICES[member]]) > 0;
    return price > today || (isTyped && price !== today) ? price : (product[member] ?? 0);
  };
  const changes: ProdutoJson = {
    precoUltimaCompra: (isPriceless(item) && product.precoUltimaCompra) || unitCost(item),
    situacao: "ATIVO",
    ...(item.composicaoGlp && { composicaoGlp: item.composicaoGlp }),
    ...(item.origensCombustivel?.length && { origensCombustivel: item.origensCombustivel }),
    // What is put together at the sale costs what its parts do: the purchase has changed their cost already.
    ...(withPrices &&
      (!isKit(product) || product.precoCusto) && { precoCusto: Number(item.custo), margemLucro: item.margemLucro }),
    ...(withPrices && {
      valorUnitario: settled("valorUnitario", item.vendaPrecoAvista),
      precoVendaAprazo: settled(
        "precoVendaAprazo",
        item.vendaPrecoAprazo,
        Math.max(item.vendaPrecoAvista ?? 0, item.vendaPrecoAvistaAnterior ?? 0),
      ),
      precoVendaAtacado: settled("precoVendaAtacado", item.vendaPrecoAtacado),
    }),
  };
  // Sizes that cost what their product does go on doing so, and not only the one that the supplier's line was linked to.
  const shared = parent && isForAll ? priceMembers.filter((member) => !product[member] && changes[member]) : [];
  changeProduct(context, product.id, { ...changes, ...Object.fromEntries(shared.map((member) => [member, 0])) });
  if (shared.length)
    changeProduct(context, parent!.id, Object.fromEntries(shared.map((member) => [member, changes[member]])));
}

const PRICES = {
  valorUnitario: "vendaPrecoAvista",
  precoVendaAprazo: "vendaPrecoAprazo",
  precoVendaAtacado: "vendaPrecoAtacado",
} as const;
type PriceMember = keyof typeof PRICES;
const priceMembers = Object.keys(PRICES) as PriceMember[];

/** Restores the prices from before the acceptance, unless they were changed since. */
function returnPrices(context: Context, { produtos = [], entradaAplicaCalculoVendaCusto }: NfeJson): void {
  if (!entradaAplicaCalculoVendaCusto) return;
  // In reverse order: a product in two items got its price twice.
  for (const item of produtos.toReversed()) {
    const product = context.records(ProdutoSchema).find(productIdOf(item));
    if (!product || !item.entradaAlteracaoPreco) continue;
    const parent = parentOf(context, product);
    const members = priceMembers.filter((member) => product[member] && product[member] === item[PRICES[member]]);
    const before = (member: PriceMember) => Number(item[`${PRICES[member]}Anterior`] ?? 0);
    const produto = Object.fromEntries(
      members.map((member) => [member, before(member) === parent?.[member] ? 0 : before(member)]),
    );
    if (members.length) changeProduct(context, product.id, produto);
    const shared = priceMembers.filter(
      (member) => !product[member] && parent?.[member] && parent[member] === item[PRICES[member]],
    );
    if (shared.length)
      changeProduct(context, parent!.id, Object.fromEntries(shared.map((member) => [member, before(member)])));
  }
}

/** The product of whose variations this item is one. */
function familyOf(context: Context, item: NfeProdutoJson): string | undefined {
  const product = context.records(ProdutoSchema).find(productIdOf(item));
  return product && parentOf(context, product)?.id;
}

function checkLinks(context: Context, items: readonly NfeProdutoJson[], reactivates: boolean): void {
  const products = context.records(ProdutoSchema);
  const inactive: string[] = [];
  for (const { produtoId = "", variationProductId, produtoNomeNfe } of items) {
    const product = products.find(produtoId);
    if (!product) throw invalid(`O produto de "${produtoNomeNfe}" não está mais no cadastro. Vincule o item de novo.`);
    if (!variationProductId && hasVariations(product)) {
      throw invalid(`"${produtoNomeNfe}" está vinculado a ${product.nome}, que tem variações. Escolha a variação.`);
    }
    if (product.situacao === "INATIVO") inactive.push(product.nome!);
  }
  if (inactive.length && !reactivates) {
    const reasons = inactive.map((name) => ({ reason: `O produto ${name} está inativo.` }));
    throw new Refusal(409, "PRODUTO_INATIVO", reasons[0].reason, reasons);
  }
}

export function acceptNote(context: Context, request: AceitaNotaEntradaRequestJson): NfeJson {
  return context.transaction(() => {
    const note = noteOf(context, request.id, "nfeentrada");
    // Accepted already, by a call whose answer was lost.
    if (note.situacao === "ACEITA") {
      const isDone = ({ situacao }: NfeJson) => situacao === "ACEITA";
      demandOwnWork(context, NfeSchema, note.id!, isDone, `A ${labelOf(note)} já foi aceita`);
      return note;
    }
    if (note.situacao !== "PENDENTE") throw invalid(`A nota está ${note.situacao} e não pode ser aceita.`);
    demandSameInstalments(note, request);
    demandDay(note, request);
    const paper = paperNature(note);
    const natureza = paper || request.naturezaOperacao || note.naturezaOperacao || "";
    if (!natureza) throw invalid("Selecione a natureza da operação.", "naturezaOperacao");
    const { config, regime } = issuerOf(context);
    const terms: Terms = {
      ...request,
      naturezaOperacao: natureza,
      usualMargin: Number(config.vendas?.margemLucroPadrao ?? 0),
      isSimples: regime !== "NORMAL",
    };
    const unlinked = paper ? [] : (note.produtos ?? []).filter((item) => !item.produtoId && !staysOut(item, natureza));
    if (unlinked.length && !request.cadastraNaoVinculados)
      throw invalid(`${unlinked.length} itens ainda não têm produto. Vincule-os, ou marque para cadastrar.`);
    if (note.duplicatas?.some(({ valor }) => toCents(valor) <= 0))
      throw invalid("Há parcela sem valor. Informe o valor ou remova a parcela.", "duplicatas");
    demandOwnAmounts(context, note);

    const replaced = paper ? [] : replaceCancelled(context, note);
    // Items may have their own purpose, such as one carton for the company's use. A note that only corrects values brings no goods.
    const billed = paper
      ? { produtos: note.produtos ?? [], said: "" }
      : billingConsigned(context, note, request.mesmaEntrega);
    const items = billed.produtos.map((item) => (paper ? { ...item, naturezaOperacao: "" } : item));
    const linked = registerMissing(context, items, natureza);
    const enters = (item: NfeProdutoJson) => Boolean(item.produtoId) && !staysOut(item, natureza);
    checkLinks(context, linked.filter(enters), Boolean(request.reativaProdutosInativos));
    const families = Map.groupBy(linked, (item) => familyOf(context, item));
    const single = new Set([...families.values()].flatMap((own) => (own.length === 1 ? own : [])));
    const entered = linked.map((item) => accepted(context, item, terms, single.has(item)));
    const barcodes = giveBarcodes(context, entered.filter(enters));
    const produtos = entered.map((item) => ({ ...item, entradaCodigoBarra: barcodes.given.get(item.id!) ?? "" }));
    const kept = keepNote(
      context,
      {
        ...note,
        produtos,
        naturezaOperacao: natureza,
        situacao: "ACEITA",
        entradaMotivoRejeicao: "",
        entradaAplicaCalculoVendaCusto: request.entradaAplicaCalculoVendaCusto,
        entradaDataHoraAceiteRejeicao: request.entradaDataHoraAceite ?? acceptedOn(note),
      },
      { version: true },
    );
    const brought = broughtBills(context, kept);
    const ownDebts = { ...kept, duplicatas: kept.duplicatas?.filter((row) => !brought.has(row)) };
    const told = [
      ...replaced,
      ...receiveStock(context, kept, stockLines(kept), billed.said),
      ...barcodes.told,
      ...(natureza === SALE_RETURN ? takers.flatMap((take) => take(context, kept)) : []),
      ...typedBefore(context, ownDebts),
      ...[...brought.values()].map((title) => `Já trazida do sistema anterior: ${titleLabel(title)}.`),
      ...[kept, ...(natureza === SUPPLIER_ENTRY ? deliveriesNamed(context, kept) : [])].flatMap((purchase) =>
        takeOutTakenBack(context, purchase, kept),
      ),
    ];
    makePayables(context, kept, brought);
    if (!paper) forgetReplaced(context, kept);
    if (!paper) told.push(...lessOwed(context, kept));
    settleEarlierPapers(context, kept);
    const settled = withSupplierCredit(context, kept);
    if (settled === kept && lowersDebt(natureza))
      told.push("A nota que ela cita não tem contas a pagar aqui: nada mudou no que a empresa deve.");
    const eventos = [...(settled.eventos ?? []), ...told.map((text) => noteEvent(context, STOCK_EVENT, text))];
    return told.length || settled !== kept ? keepNote(context, { ...settled, eventos }) : kept;
  });
}

/**
 * A supplier who cancels an accepted note sends another one for the same goods: with that one accepted, the first leaves stock and payables, and what
 * was paid for it is paid for the new one. Answers what the user should know.
 */
function replaceCancelled(context: Context, note: NfeJson): string[] {
  const goods = new Set((note.produtos ?? []).map(productIdOf).filter(Boolean));
  const cancelled = notes(context)
    .list({ match: { tipo: "nfeentrada", situacao: "ACEITA", "pessoa.cpfCnpj": note.pessoa?.cpfCnpj } })
    .filter((other) => isCancelledByIssuer(other) && other.produtos?.some((item) => goods.has(productIdOf(item))));
  return cancelled.map((other) => {
    const name = `A ${labelOf(other)}, que o fornecedor cancelou,`;
    try {
      context.transaction(() => {
        handOverPaid(context, other, note);
        undoAcceptance(context, other.id);
      });
      return `${name} saiu do estoque e das contas a pagar: esta nota vale no lugar dela.`;
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      return `${name} ainda está no estoque e nas contas a pagar. Desfaça o aceite dela. ${failure.message}`;
    }
  });
}

/** Payables of the first note that have payments become those of the new one, instalment by instalment. */
function handOverPaid(context: Context, from: NfeJson, to: NfeJson): void {
  const free = [...(to.duplicatas ?? [])];
  for (const title of titlesOf(context, PURCHASE, from.id!).filter(({ totalPago }) => totalPago)) {
    const isSame = ({ valor }: NfeDuplicataJson) => toCents(valor) === toCents(title.valor);
    const row = free.find(isSame) ?? free.find(({ valor }) => toCents(valor) >= toCents(title.totalPago));
    if (!row) continue;
    free.splice(free.indexOf(row), 1);
    const origemChave = `${PURCHASE}:${to.id}:${row.id}`;
    keepTitle(context, { ...title, ...billOf(to, row), origemId: to.id, origemChave }, title);
  }
}

/** Interest and the bank's fee may come on top of what a note says. */
const MOST_INTEREST = 0.02;
const MOST_FEES = 10;
/** A typed note has the goods alone: IPI and withheld ICMS come on top of them. */
const MOST_TAXES = 0.4;

/** Refuses instalments of far more than the supplier has billed: somebody has typed them. */
function demandOwnAmounts(context: Context, note: NfeJson): void {
  const owed = ({ duplicatas = [] }: NfeJson) => sum(duplicatas.map(({ valor }) => valor));
  const xml = note.chave && readXmlFile(context.store, context.orgId, "received", note.chave);
  const billed = xml ? readNote(xml).note : { total: note.total };
  const most = Math.max(Number(billed.total ?? 0), owed(billed));
  if (owed(note) > most * (1 + (xml ? MOST_INTEREST : MOST_TAXES)) + MOST_FEES)
    throw invalid(
      `As parcelas somam ${formataDinheiro(owed(note))}, e a nota do fornecedor é de ${formataDinheiro(most)}. Corrija as parcelas antes de aceitar.`,
      "duplicatas",
    );
}

/** Refuses if the instalments differ from those that the user has seen: a colleague may have changed them. */
function demandSameInstalments({ duplicatas = [] }: NfeJson, { somaParcelas }: AceitaNotaEntradaRequestJson): void {
  const now = sum(duplicatas.map(({ valor }) => valor));
  if (somaParcelas === undefined || toCents(somaParcelas) === toCents(now)) return;
  throw new Refusal(
    409,
    "CHANGED_MEANWHILE",
    `As parcelas mudaram enquanto você conferia: agora somam ${formataDinheiro(now)}. Confira-as e aceite de novo.`,
  );
}

/** Refuses a future date, or one before the issue: the purchase is booked on it. */
function demandDay({ dataHoraEmissao }: NfeJson, { entradaDataHoraAceite }: AceitaNotaEntradaRequestJson): void {
  if (!entradaDataHoraAceite) return;
  const day = dayOf(entradaDataHoraAceite);
  if (day > today()) throw invalid("O dia do aceite ainda não chegou.", "entradaDataHoraAceite");
  if (dataHoraEmissao && day < dayOf(dataHoraEmissao))
    throw invalid(
      `O aceite não pode ser antes da emissão da nota, em ${dayText(dayOf(dataHoraEmissao))}.`,
      "entradaDataHoraAceite",
    );
}

/** Stock entries of an accepted note, without regard to goods that came in before. */
export const stockLines = ({ produtos = [], naturezaOperacao = "" }: NfeJson): StockLine[] =>
  produtos
    .filter((item) => item.produtoId && !staysOut(item, naturezaOperacao))
    .map((item) => ({
      lineId: item.id!,
      produtoId: item.produtoId!,
      variationProductId: item.variationProductId || undefined,
      quantidade: stockQuantity(item),
      // What comes back costs what it did.
      custoUnitario: isPriceless(item) && !isGift(item) ? undefined : unitCost(item),
    }));

function accepted(
  context: Context,
  item: NfeProdutoJson,
  { naturezaOperacao, entradaAplicaCalculoVendaCusto, usualMargin, isSimples }: Terms,
  isForAll: boolean,
): NfeProdutoJson {
  const { cfop, icmsCst, icmsCsosn } = entryOperation(
    context,
    item.cfop ?? "",
    item.naturezaOperacao || naturezaOperacao,
  );
  const { icms, ipi } = item.impostos ?? {};
  const quantity = stockQuantity(item);
  const each = (...amounts: Decimal[]) => (quantity > 0 ? round(sum(amounts) / quantity, 4) : 0);
  const entered = {
    ...item,
    cfop,
    entradaIcmsCst: isSimples ? icmsCsosn : icmsCst,
    entradaNaturezaDefinidaPor: item.naturezaOperacao ? "Definida no item" : "Definida no aceite da nota",
    custoUnitario: unitCost(item),
    // The part of the unit cost that is not its price.
    custoIcms: each(icms?.stValor, icms?.stFcpValor),
    custoIpi: each(ipi?.valor),
    custoDespesasOperacionais: each(item.valorFrete, item.valorSeguro, item.valorOutrasDespesas),
    entradaAlteracaoPreco: false,
  };
  const product =
    !staysOut(item, naturezaOperacao) && item.produtoId
      ? context.records(ProdutoSchema).find(productIdOf(item))
      : undefined;
  if (!product) return entered;
  const next = entradaAplicaCalculoVendaCusto ? priced(context, entered, product, usualMargin) : entered;
  updateProduct(context, next, product, Boolean(entradaAplicaCalculoVendaCusto), entered, isForAll);
  return { ...next, entradaNcm: completeNcm(context, item, product) };
}

type Taker = (context: Context, note: NfeJson) => string[];
const takers: Taker[] = [];
/** Registers who matches a customer's note of return with the return of its goods. It answers texts for the user, or refuses the note. */
export const takeCustomersNotes = (taker: Taker): void => void takers.push(taker);

/** The supplier's deliveries that his note is about. */
const deliveriesNamed = (context: Context, note: NfeJson): NfeJson[] =>
  purchasesNamed(context, note).filter(({ situacao }) => situacao === "ACEITA");

const isMaterial = (context: Context, { produtoId = "", naturezaOperacao }: NfeProdutoJson, natureza = ""): boolean =>
  /industrializa/i.test(naturezaOperacao || natureza) ||
  Boolean(context.records(ProdutoSchema).find(produtoId)?.insumo);

/**
 * Accounts for the payables: merchandise, raw material, fixed assets and own use have different ones. A title has two: the first, and the one with
 * the largest share besides.
 */
export function accountsOf(context: Context, note: NfeJson): ContasJson {
  const completed = note.finalidadeEmissao === "com" ? deliveriesNamed(context, note)[0] : undefined;
  if (completed) return accountsOf(context, { ...completed, finalidadeEmissao: "nor" });
  const kindOf = (item: NfeProdutoJson) => {
    const reason = motivoSemEstoque(item.naturezaOperacao || note.naturezaOperacao);
    if (reason) return reason === "Ativo imobilizado" ? "assets" : "own";
    if (isService(item)) return "own";
    return isMaterial(context, item, note.naturezaOperacao) ? "material" : "goods";
  };
  // Own material comes along uncharged with the goods that were made of it.
  const charged = (note.produtos ?? []).filter((item) => !isWorkedIn(item));
  if (charged.every((item) => kindOf(item) === "own")) return {};
  const byKind = Object.groupBy(charged, kindOf);
  const costOf = (items: readonly NfeProdutoJson[] = []) =>
    items.reduce((cents, item) => cents + lineTotal(unitCost(item), stockQuantity(item)), 0);
  const places = {
    goods: purchasePlaces(context, false),
    material: purchasePlaces(context, true),
    assets: assetPlaces(context),
    own: usualPlaces(context, false),
  };
  const shares = (["goods", "material", "assets", "own"] as const)
    .map((kind) => ({ ...places[kind], cents: costOf(byKind[kind]) }))
    .filter(({ cents }) => cents > 0);
  const [{ planoContaId, planoContaNome } = places.goods, ...others] = shares;
  const [other] = others
    .filter((share) => share.planoContaId && share.planoContaId !== planoContaId)
    .sort((a, b) => b.cents - a.cents);
  if (!planoContaId) return {};
  return {
    planoContaId,
    planoContaNome,
    ...(other && {
      rateioContaId: other.planoContaId,
      rateioContaNome: other.planoContaNome,
      rateioPercentual: (other.cents / costOf(charged)) * 100,
    }),
  };
}

/** Goods come so many days before their note at most. */
const DAYS_AHEAD = 7;

/**
 * Payables that were typed before the note arrived, and are probably the same: due with an instalment, or typed with the goods, be it for all of
 * them, or paid at once.
 */
export function typedBefore(context: Context, { pessoa, duplicatas = [], dataHoraEmissao }: NfeJson): string[] {
  if (!pessoa?.id || !duplicatas.length) return [];
  const pessoaId = pessoa.id;
  const amounts = duplicatas.map(({ valor }) => valor);
  const withGoods = titles(context).list({
    match: { tipo: "pag", pessoaId, valor: [sum(amounts), ...amounts].map(Number), situacao: ["PENDENTE", "QUITADO"] },
    conditions: [
      {
        fieldName: "createdAt",
        fieldType: "DATE",
        operator: "GTE",
        value: addDays(dayOf(dataHoraEmissao ?? new Date()), -DAYS_AHEAD),
      },
    ],
  });
  const known = [
    ...duplicatas.flatMap(
      ({ valor, vencimento }) =>
        likeTitle(context, { tipo: "pag", pessoaId, valor, vencimento }, { onlyTyped: true }) ?? [],
    ),
    ...withGoods.filter(({ origem, baixadoSistema }) => !origem && !baixadoSistema),
    ...gatheredBy(context, { pessoaId, valor: sum(amounts) }).filter(({ origem }) => !origem),
  ];
  return [...new Set(known.map(titleLabel))].map(
    (label) => `Confira antes de pagar: ${label} pode ser a mesma cobrança desta nota.`,
  );
}

/** How many of each product a note is about. */
const countedIn = ({ produtos = [] }: NfeJson): string =>
  [...Map.groupBy(produtos, productIdOf)]
    .map(([id, items]) => `${id} ${sum(items.map(stockQuantity))}`)
    .toSorted()
    .join();

/** Suppliers take what they owe for returned goods off the instalments of their next note, or send others in their place. */
function lessOwed(context: Context, note: NfeJson): string[] {
  const { id: noteId = "", total, duplicatas = [], pessoa, naturezaOperacao, produtos = [] } = note;
  const isFree = produtos.every(isGiven);
  if (naturezaOperacao === SALE_RETURN || (isOnlyLent(note) && !isFree) || isBilledBefore(note)) return [];
  const less = toCents(total) - toCents(sum(duplicatas.map(({ valor }) => valor)));
  const isAnew = ({ origemId = "" }: ContasJson) => {
    const back = isFree ? notes(context).find(origemId) : undefined;
    return Boolean(back && countedIn(back) === countedIn(note));
  };
  const settled = setOffByNote(context, { noteId, label: labelOf(note), pessoaId: pessoa?.id, less, isAnew });
  const how = isFree ? "repôs" : "descontou";
  return settled.map((title) => `O fornecedor ${how} aqui o que devia: ${titleLabel(title)}.`);
}

/** How the payable of an instalment is called, and what it is about. */
function billOf({ numero, duplicatas = [] }: NfeJson, row: NfeDuplicataJson) {
  const place = duplicatas.indexOf(row) + 1;
  return {
    valor: row.valor,
    vencimento: row.vencimento,
    descricao: `NF-e ${numero}, parcela ${place} de ${duplicatas.length}`,
    numDocumento: `${numero}/${row.numero || place}`,
  };
}

function makePayables(context: Context, note: NfeJson, brought: ReadonlyMap<NfeDuplicataJson, ContasJson>): void {
  const { id = "", pessoa, duplicatas = [], naturezaOperacao } = note;
  // The return of the sale has settled the amount with the customer.
  if (naturezaOperacao === SALE_RETURN || lowersDebt(naturezaOperacao)) return;
  const accounts = accountsOf(context, note);
  // An acceptance that was undone after its month went on counting there.
  forgetTakenBack(context, { origem: PURCHASE, origemId: id });
  const made = makeTitles(
    context,
    { tipo: "pag", origem: PURCHASE, origemId: id },
    duplicatas
      .map((row) => ({
        key: row.id!,
        ...billOf(note, row),
        pessoaId: pessoa?.id,
        pessoaNome: pessoa?.nome,
        pessoaCpfCnpj: pessoa?.cpfCnpj,
        ...accounts,
      }))
      .filter((_, index) => !brought.has(duplicatas[index]!)),
  );
  const moment = enteredBefore(note);
  if (moment) for (const { id = "" } of made) dateBack(context, id, moment);
}

const unpriced: NfeProdutoJson = {
  custo: 0,
  margemLucro: 0,
  vendaPrecoAvista: 0,
  vendaPrecoAprazo: 0,
  vendaPrecoAtacado: 0,
  entradaAlteracaoPreco: false,
  entradaPrecoCalculado: false,
};

/**
 * The note as the supplier issued it, with his CFOP and without calculated prices, so that it can be accepted differently. One made from received
 * goods gets the data of the real note.
 */
function asSent(context: Context, note: NfeJson): NfeJson {
  const { chave = "", produtos = [] } = note;
  const xml = readXmlFile(context.store, context.orgId, "received", chave);
  const sent = xml ? readNote(xml).note : undefined;
  if (sent && differencesFrom(sent, note)) return asIssued(context, sent, note.pessoa);
  return {
    produtos: produtos.map((item, index) => ({
      ...item,
      ...(sent?.produtos?.[index]?.codigo === item.codigo && { cfop: sent?.produtos?.[index]?.cfop }),
      ...(item.entradaPrecoCalculado && unpriced),
    })),
  };
}

const monthOf = (moment: string) => dayOf(moment).slice(0, 7);

/**
 * Of a note that its supplier has cancelled and the next one with its goods only the latter counts where both were accepted for one month. What was
 * undone later would go on standing in it: its cost, and its goods in the inventory.
 */
function forgetReplaced(context: Context, { pessoa, produtos = [] }: NfeJson): void {
  const goods = new Set(produtos.map(productIdOf).filter(Boolean));
  const ofSupplier = (situacao: NfeJson["situacao"], since = "") =>
    notes(context)
      .list({
        match: { tipo: "nfeentrada", situacao, "pessoa.cpfCnpj": pessoa?.cpfCnpj },
        conditions: since ? [{ fieldName: "dataHoraEmissao", operator: "GTE", value: since }] : [],
      })
      .filter((other) => other.produtos?.some((item) => goods.has(productIdOf(item))));
  const cancelled = ofSupplier("REJEITADA").filter(isCancelledByIssuer);
  // A wholesaler has sent thousands, and hardly ever cancelled one.
  const [first] = cancelled.map(({ dataHoraEmissao = "" }) => dataHoraEmissao).toSorted();
  if (first === undefined) return;
  const orderOf = ({ dataHoraEmissao = "", numero = 0 }: NfeJson) =>
    `${dataHoraEmissao} ${String(numero).padStart(9, "0")}`;
  const standing = ofSupplier("ACEITA", first)
    .filter((one) => !isCancelledByIssuer(one))
    .toSorted((one, other) => orderOf(one).localeCompare(orderOf(other)));
  for (const one of cancelled) {
    const undone = one.eventos?.findLast(({ codigo }) => codigo === UNDONE)?.dataHoraEvento;
    const next = standing.find((other) => orderOf(other) > orderOf(one))?.entradaDataHoraAceiteRejeicao;
    if (!undone || !next || monthOf(next) !== monthOf(undone)) continue;
    forgetUndone(context, documentOf(one));
    forgetTakenBack(context, { origem: PURCHASE, origemId: one.id });
  }
}

/** Confirmations that wait until the authority is available again. */
export const CONFIRMATION = "gateway.NfeConfirmation";

/**
 * Undoes an acceptance or a refusal. Refuses if a payable was paid. After a refusal the note can still be accepted: a later confirmation replaces
 * the refusal.
 */
export function undoAcceptance(context: Context, id: string | undefined): NfeJson {
  return context.transaction(() => {
    const note = noteOf(context, id, "nfeentrada");
    if (note.situacao === "PENDENTE") return note;
    if (note.situacao === "REJEITADA" || note.situacao === "MANIFESTADA") {
      if (isCancelledByIssuer(note)) throw invalid(`O fornecedor cancelou a ${labelOf(note)}.`);
      const { entradaDataHoraAceiteRejeicao: _, ...rest } = note;
      return keepNote(context, { ...rest, situacao: "PENDENTE", entradaMotivoRejeicao: "" }, { version: true });
    }
    if (note.situacao !== "ACEITA") throw invalid(`A nota está ${note.situacao}.`);
    demandNoReturn(context, note);
    const [paper] = supplierPapersOf(context, note);
    if (paper)
      throw invalid(`A ${labelOf(paper)} (${paper.naturezaOperacao}) é desta nota. Desfaça o aceite dela antes.`);
    takeBackNotesSetOff(
      context,
      titlesOf(context, PURCHASE, note.id!),
      note.id!,
      `Aceite da ${labelOf(note)} desfeito`,
    );
    context.store.remove(CONFIRMATION, "", note.id!);
    takeBackTitles(context, { origem: PURCHASE, origemId: note.id! }, "Aceite da nota desfeito", { remove: true });
    returnStock(context, note);
    returnPrices(context, note);
    recallLastPrices(
      context,
      (note.produtos ?? []).map((item) => [productIdOf(item), unitCost(item)]),
    );
    takeBackCodes(context, note);
    const { entradaDataHoraAceiteRejeicao: dataHoraEvento, ...rest } = withoutSupplierCredit(context, note);
    const eventos = (rest.eventos ?? []).filter(({ codigo }) => codigo !== STOCK_EVENT);
    const event = noteEvent(context, UNDONE, `Aceite de ${dayText(dayOf(dataHoraEvento!))} desfeito`, {
      dataHoraEvento,
    });
    const undone = { ...rest, ...asSent(context, rest), eventos: [...eventos, event] };
    if (!isCancelledByIssuer(note)) return keepNote(context, { ...undone, situacao: "PENDENTE" }, { version: true });
    const cancelled = keepNote(context, asCancelled(undone), { version: true });
    forgetReplaced(context, cancelled);
    return cancelled;
  });
}
