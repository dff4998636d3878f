/** Notes from suppliers: one record for each, however it was received. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeJson, type NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { fold, onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../../src/core/money/days.ts";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import { isWork, isWorkedIn, ONLY_WORK, USED_MATERIAL } from "../../../../src/modules/nfe/shared/codes.ts";
import { precoDeVenda } from "../../../../src/modules/products/shared/prices.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { isGtin } from "../../../../src/modules/products/shared/barcodes.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import { factorAfter, isOtherUnit, piecesEach, stockFactor } from "../../../../src/modules/nfe/shared/stockUnits.ts";
import { joinTags, type PersonRole } from "../../../../src/modules/people/shared/roles.ts";
import { companiesWith } from "../../../core/access/orgGroups.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { Match } from "../../../core/filter.ts";
import type { Records } from "../../../core/records.ts";
import { withRegistration } from "../../people/shared/registration.ts";
import { isCalledBy } from "../../settings/shared/installedCertificate.ts";
import { saleRates } from "../../tax/shared/profiles.ts";
import { parentOf } from "../../products/shared/prices.ts";
import { findByOwnCode } from "../../products/shared/find.ts";
import { fetched, knownNote } from "./authority.ts";
import { goodsOf } from "../barcodes.ts";
import { issuerOf } from "./issuer.ts";
import { tellOfNote } from "./issuerCancelled.ts";
import { keepNote, labelOf, notes } from "./notes.ts";
import { readNote } from "../reading.ts";
import { withAmounts, withTotals } from "../totals.ts";
import { keepXml, readXmlFile } from "./xmlFiles.ts";

/** Id of a person named in a note, who is created if he is missing. People without a document get no record. */
export function personIdOf(context: Context, party: NfePessoaJson, role: PersonRole, mayCreate: boolean): string {
  const people = context.records(PersonSchema);
  const { nome: name, cpfCnpj, telefone: phone, email } = party;
  const identFree = party.isentoIe || /^isent/i.test(party.ie ?? "");
  const ie = identFree ? "" : party.ie;
  const known = cpfCnpj ? people.first({ match: { cpfCnpj } }) : undefined;
  if (known || !mayCreate || !cpfCnpj || !name) return known?.id ?? "";
  const person: PersonJson = {
    name,
    cpfCnpj,
    status: "PERSON_STATUS_ACTIVE",
    identFree,
    tags: joinTags([role], []),
    address: [
      {
        id: "1",
        zipCode: party.endCep,
        address: party.endEndereco,
        number: party.endNumero,
        neighborhood: party.endBairro,
        city: party.endCidade,
        cityCode: party.endCidadeCod,
        state: party.endUf,
        stateIdent: ie,
      },
    ],
    ...((phone || email) && { contacts: [{ id: "1", name, phone, email }] }),
  };
  return people.create(withRegistration(person, ie)).id!;
}

/** Taxes on selling the product, which its price must cover. */
export function saleTaxes(context: Context, product: ProdutoJson): NfeProdutoJson {
  const { icms, ipi } = saleRates(context)(product);
  return { custoIcmsAliquota: icms, custoIpiAliquota: ipi };
}

const presentPrices = (context: Context, product: ProdutoJson): NfeProdutoJson => ({
  vendaPrecoAvistaAnterior: precoDeVenda(product, "avista", parentOf(context, product)),
  vendaPrecoAprazoAnterior: product.precoVendaAprazo,
  vendaPrecoAtacadoAnterior: product.precoVendaAtacado,
});

export const linkedTo = (
  context: Context,
  item: NfeProdutoJson,
  product: ProdutoJson,
  linkedBy: string,
): NfeProdutoJson => ({
  ...item,
  ...saleTaxes(context, product),
  produtoId: product.id,
  produtoNome: product.nome,
  entradaVinculadoPor: linkedBy,
  conversaoUn: product.un,
  conversaoFator: stockFactor(item, product.un, product.precoCusto),
  categoriaId: product.categoriaId,
  categoriaNome: product.categoriaNome,
  ...presentPrices(context, product),
});

/** Updates current costs of the products, which may change while a note waits. */
export const withPresentPrices = (context: Context, note: NfeJson): NfeJson =>
  note.situacao === "PENDENTE"
    ? {
        ...note,
        produtos: note.produtos?.map((item) => {
          const id = productIdOf(item);
          const product = id ? context.records(ProdutoSchema).find(id) : undefined;
          return product ? { ...item, ...presentPrices(context, product) } : item;
        }),
      }
    : note;

/** Links an item by the barcode of its unit, else by that of the pieces in it. */
function linkedByBarcode(context: Context, item: NfeProdutoJson): NfeProdutoJson {
  const find = (code = "") => findByOwnCode(context, code)[0];
  const { codigoEan, codigoEanTrib } = item;
  const piece = find(codigoEanTrib);
  const pieces = piece && piecesEach(item, piece.un);
  const whole = codigoEan === codigoEanTrib && pieces ? undefined : find(codigoEan);
  const found = whole ?? (pieces ? piece : undefined);
  return found ? linkedTo(context, item, found, "Vinculado pelo GTIN") : item;
}

/** The company with this CNPJ that has the same products. */
function sharingWith({ store, orgId, orgs }: Context, cpfCnpj: string): string | undefined {
  const sharing = companiesWith(store, ProdutoSchema, orgId);
  return sharing.find((id) => onlyCpfCnpj(orgs.find(id)?.cpfCnpj) === cpfCnpj);
}

/** The register that tells what the supplier's codes stand for: that of a company with the same products, or one's own for a branch. */
function registerOf(context: Context, cpfCnpj: string): Records<typeof ProdutoSchema> | undefined {
  if (cpfCnpj.length !== 14) return undefined;
  const sister = sharingWith(context, cpfCnpj);
  const isBranch = cpfCnpj.slice(0, 8) === issuerOf(context).cnpj.slice(0, 8);
  return sister || isBranch ? context.records(ProdutoSchema, sister) : undefined;
}

/** Suppliers whose goods have no codes number the lines of each note instead. */
const isLineNumber = ({ codigo }: NfeProdutoJson, index: number): boolean => Number(codigo) === index + 1;

/**
 * The product to which the supplier's code or barcode was linked last. A code may stand for all sizes of a shirt, so a variation also needs the
 * same name; otherwise the user must choose.
 */
function linkedBefore(
  context: Context,
  notesBefore: readonly NfeJson[],
  item: NfeProdutoJson,
  index: number,
): NfeProdutoJson | undefined {
  const products = context.records(ProdutoSchema);
  const isSame = (one: NfeProdutoJson) => one.produtoNomeNfe === item.produtoNomeNfe;
  const lastWith = (member: "codigo" | "codigoEan" | "produtoNomeNfe") =>
    notesBefore
      .map(({ produtos = [] }) =>
        produtos.filter(
          (one, place) =>
            one.produtoId &&
            item[member] &&
            one[member] === item[member] &&
            (member !== "codigo" || !isLineNumber(one, place) || isSame(one)),
        ),
      )
      .find((found) => found.length);
  const alike = lastWith(isLineNumber(item, index) ? "produtoNomeNfe" : "codigo") ?? lastWith("codigoEan") ?? [];
  const named = alike.filter(isSame);
  const [before, ...others] = [...Map.groupBy(named.length ? named : alike, goodsOf).values()].map(([first]) => first!);
  const known = before && products.find(before.produtoId!);
  if (!known) return undefined;
  const families = alike.map(
    ({ variationProductId, produtoId = "" }) => products.find(variationProductId || produtoId)?.variation?.parentId,
  );
  if (!others.length && (named.length || !families[0])) {
    const { conversaoUn, variationProductId, produtoNome } = before;
    // What was kept as it is bought, such as cable by the roll, may be kept by the metre since.
    const isKeptAnew = !isOtherUnit(conversaoUn, item.un) && isOtherUnit(conversaoUn, known.un);
    return {
      ...linkedTo(context, item, known, "Vinculado como na nota anterior"),
      ...(!isKeptAnew && { conversaoFator: factorAfter(before, item, conversaoUn), conversaoUn }),
      variationProductId,
      produtoNome,
    };
  }
  const parent = families.every((family) => family === families[0]) ? products.find(families[0] ?? "") : undefined;
  return parent && linkedTo(context, item, parent, "Vinculado como na nota anterior");
}

/** "RACAO CAES 15KG" and "Ração cães 15 kg" are one name; "1 15" and "115" are two. */
const bareName = (name = ""): string => fold(name).replace(/(?<!\d)\s+|\s+(?!\d)/g, "");

/** The words of a name, with those apart that only some people write apart: "15KG" is searched as "15 KG". */
const apart = (name: string): string =>
  name
    .replace(/(\d)(?=\p{L})|(\p{L})(?=\d)/gu, "$& ")
    .split(/\s+/)
    .slice(0, 20)
    .join(" ");

/**
 * Links items: as in the supplier's last notes, else by barcode, by the code of a branch, or by the whole name. A shop that has entered its
 * goods from a file has no barcodes, and would get a second product of the same name, at another price.
 */
function linker(context: Context, cpfCnpj = ""): (item: NfeProdutoJson, index: number) => NfeProdutoJson {
  // What another company of the group has bought is there already, if they share their products.
  const earlier = companiesWith(context.store, ProdutoSchema, context.orgId).flatMap((orgId) =>
    context.records(NfeSchema, orgId).list({
      match: { tipo: "nfeentrada", situacao: "ACEITA", "pessoa.cpfCnpj": cpfCnpj },
      limit: 20,
    }),
  );
  const products = context.records(ProdutoSchema);
  const theirs = registerOf(context, onlyCpfCnpj(cpfCnpj));
  return (item, index) => {
    const before = linkedBefore(context, earlier, item, index);
    if (before) return before;
    const linked = linkedByBarcode(context, item);
    if (linked.produtoId) return linked;
    const register = theirs ?? products;
    const only = (match: Match) => {
      const [one, other] = register.list({ match: { ...match, situacao: "ATIVO" }, limit: 2 });
      return other ? undefined : one;
    };
    const onlyNamed = (name: string) => {
      // Hundreds of screws have the words of "Parafuso 5 mm".
      const [one, other] = register
        .list({ main: apart(name), match: { situacao: "ATIVO" } })
        .filter(({ nome }) => bareName(nome) === bareName(name));
      return other ? undefined : one;
    };
    const coded =
      theirs && item.codigo && !isLineNumber(item, index) ? only({ codigoProduto: item.codigo }) : undefined;
    // All sizes of a shirt may have its code.
    const named = (!coded || hasVariations(coded)) && item.produtoNomeNfe && onlyNamed(item.produtoNomeNfe);
    // What both had before they shared their products may have the same code, and be something else.
    const own = products.find((named || coded)?.id ?? "");
    const hasBarcode = isGtin(own?.codigoBarra ?? "");
    if (!own || (!theirs && hasBarcode)) return linked;
    const parent = parentOf(context, own);
    return {
      ...linkedTo(
        context,
        item,
        own,
        `Vinculado pelo ${named ? "nome" : "código"}${theirs ? ", que é o mesmo nas duas empresas" : ""}`,
      ),
      ...(parent && { produtoId: parent.id, variationProductId: own.id }),
    };
  };
}

/** A line of an order that a supplier is yet to deliver. */
interface Ordered {
  order: string;
  produtoId: string;
  variationProductId?: string;
  quantidade: number;
  valorUnitario: number;
}
type OrderedFrom = (context: Context, cpfCnpj: string) => readonly Ordered[];
let orderedFrom: OrderedFrom = () => [];
/** Registers who knows what was ordered from a supplier. */
export const linkOrdered = (from: OrderedFrom): void => void (orderedFrom = from);

/** What is left is linked to what was ordered from this supplier in just this quantity and at this price, if nothing else was or has come so. */
function linkedAsOrdered(context: Context, cpfCnpj: string, items: readonly NfeProdutoJson[]): NfeProdutoJson[] {
  const isLeft = ({ produtoId }: NfeProdutoJson) => !produtoId;
  if (!cpfCnpj || !items.some(isLeft)) return [...items];
  const termsOf = ({ quantidade, valorUnitario }: NfeProdutoJson) => `${Number(quantidade)} ${toCents(valorUnitario)}`;
  const there = new Set(items.map(productIdOf));
  const isMissing = (one: Ordered) => one.quantidade > 0 && !there.has(one.variationProductId || one.produtoId);
  const ordered = Map.groupBy(orderedFrom(context, cpfCnpj).filter(isMissing), termsOf);
  const sent = Map.groupBy(items.filter(isLeft), termsOf);
  return items.map((item) => {
    const [one, ...others] = (isLeft(item) && ordered.get(termsOf(item))) || [];
    const product = one && context.records(ProdutoSchema).find(one.produtoId);
    if (!product || others.length || sent.get(termsOf(item))!.length > 1) return item;
    const { variationProductId } = one;
    return { ...linkedTo(context, item, product, `Vinculado pelo ${one.order}`), variationProductId };
  });
}

/** Links items of a waiting note to products that were created since it was received. */
export function linkMissing(context: Context, note: NfeJson): NfeJson {
  const { situacao, pessoa, produtos = [] } = note;
  if (situacao !== "PENDENTE" || produtos.every(({ produtoId }) => produtoId)) return note;
  const link = linker(context, pessoa?.cpfCnpj);
  const found = produtos.map((item, index) => (item.produtoId ? item : link(item, index)));
  const linked = linkedAsOrdered(context, onlyCpfCnpj(pessoa?.cpfCnpj), found).map((next, index) => {
    const item = produtos[index]!;
    // Keep a typed conversion of units.
    return next !== item && Number(item.conversaoFator)
      ? { ...next, conversaoFator: item.conversaoFator, conversaoUn: item.conversaoUn }
      : next;
  });
  return linked.some((item, index) => item !== produtos[index])
    ? keepNote(context, { ...note, produtos: linked })
    : note;
}

function findIncoming(
  context: Context,
  { chave, numero, serie }: NfeJson,
  { cpfCnpj = "", id }: NfePessoaJson,
): NfeJson | undefined {
  const find = (match: object) => notes(context).first({ match: { tipo: "nfeentrada", ...match } });
  // Suppliers without a CNPJ are identified by their record, since each numbers his own notes.
  const byNumber = { numero, "pessoa.cpfCnpj": cpfCnpj, ...(!cpfCnpj && id && { "pessoa.id": id }) };
  return (
    (chave ? find({ chave }) : undefined) ??
    (serie ? find({ ...byNumber, serie }) : undefined) ??
    find({ ...byNumber, entradaSemXml: true }) ??
    // Whoever received the goods has typed the number alone, and the supplier's note may have come before them.
    (chave || serie || !Number(numero) ? undefined : find(byNumber))
  );
}

/**
 * What is charged for work on the company's own goods is either other goods, made of them, or the work alone: as many pieces of the same kind, and no
 * product of its own, are the pieces that were sent, such as painted ones.
 */
function withWorkedUpon(items: readonly NfeProdutoJson[]): NfeProdutoJson[] {
  const works = items.filter(isWork);
  const own = items.filter(isWorkedIn);
  const isAlone = (work: NfeProdutoJson, { ncm, quantidade }: NfeProdutoJson) =>
    !work.produtoId && Boolean(ncm) && work.ncm === ncm && work.quantidade === quantidade;
  return items.map((item) => {
    if (isWork(item) && own.some((one) => isAlone(item, one))) return { ...item, naturezaOperacao: ONLY_WORK };
    const isMaterial = works.length && isWorkedIn(item) && !works.some((work) => isAlone(work, item));
    return isMaterial ? { ...item, naturezaOperacao: USED_MATERIAL } : item;
  });
}

/** The note as issued by the supplier, with linked items. */
export function asIssued(context: Context, note: NfeJson, pessoa: NfePessoaJson = {}): NfeJson {
  const { produtos = [] } = note;
  const link = linker(context, pessoa.cpfCnpj);
  const linked = withWorkedUpon(linkedAsOrdered(context, onlyCpfCnpj(pessoa.cpfCnpj), produtos.map(link)));
  return { ...note, pessoa, naturezaOperacao: "", produtos: linked };
}

/** Describes how the amounts of the supplier's note differ from those of the note made from the goods. */
export function differencesFrom(sent: NfeJson, known: NfeJson): string {
  const termsOf = ({ total, duplicatas = [] }: NfeJson) => {
    const amounts = duplicatas.map(({ valor, vencimento }) =>
      [formataDinheiro(valor), vencimento && dayText(dayOf(vencimento))].filter(Boolean).join(" em "),
    );
    return `${formataDinheiro(total)}${amounts.length ? ` (${amounts.join(", ")})` : ""}`;
  };
  const isSame =
    toCents(sent.total) === toCents(known.total) && (!sent.duplicatas?.length || termsOf(sent) === termsOf(known));
  return isSame ? "" : `A nota do fornecedor é de ${termsOf(sent)}, e foi aceita com ${termsOf(known)}.`;
}

/** Adds the real note to an accepted one that was made from received goods. These stay; differences are left to the user. */
function joinAccepted(context: Context, known: NfeJson, sent: NfeJson): NfeJson {
  const { chave, serie, protocolo, dataHoraAutorizacao } = sent;
  const joined = { ...known, chave, serie, protocolo, dataHoraAutorizacao, entradaSemXml: false };
  const differences = known.situacao === "ACEITA" ? differencesFrom(sent, known) : "";
  if (!differences) return keepNote(context, joined);
  const text = `${differences} Desfaça o aceite e aceite-a de novo para assumir os valores do fornecedor.`;
  return tellOfNote(context, joined, `A ${labelOf(known)} veio com outro valor`, text);
}

/** Stores a note from its XML; an existing one is returned unchanged. */
export function receiveNote(
  context: Context,
  xml: string,
  { createsPerson = true } = {},
): { note: NfeJson; isNew: boolean } {
  const { note, issuer, recipient, model } = readNote(xml);
  const own = issuerOf(context).cnpj;
  if (model !== "55") throw invalid("Só NF-e (modelo 55) entra como nota de fornecedor.");
  if (onlyCpfCnpj(recipient.cpfCnpj) !== own)
    throw invalid("Esta nota não foi emitida para a empresa. O CNPJ do destinatário é outro.");
  return context.transaction(() => {
    const { store, orgId } = context;
    const chave = note.chave!;
    const known = findIncoming(context, note, issuer);
    if (known && !known.entradaSemXml) {
      bringBackXml(context, known, xml);
      return { note: known, isNew: false };
    }
    keepXml(store, orgId, "received", chave, xml);
    fetched(store, own, chave);
    if (known && known.situacao !== "PENDENTE") return { note: joinAccepted(context, known, note), isNew: false };
    const { id: userId, name: userName = "Sistema" } = context.caller.user ?? {};
    const pessoa = { ...issuer, id: personIdOf(context, issuer, "vendor", createsPerson) };
    const taken: NfeJson = {
      ...asIssued(context, note, pessoa),
      tipo: "nfeentrada",
      situacao: "PENDENTE",
      userId,
      userName,
      // What one of them charges the other is no new cost of the products that both sell, and raises their prices in neither.
      ...(sharingWith(context, onlyCpfCnpj(issuer.cpfCnpj)) && { entradaAplicaCalculoVendaCusto: false }),
    };
    return { note: known ? notes(context).update(known.id!, taken) : notes(context).create(taken), isNew: true };
  });
}

/** Data of a note known from the receipt of its goods. */
type ArrivedNote = Pick<
  NfeJson,
  "chave" | "numero" | "pessoa" | "produtos" | "valorFrete" | "valorSeguro" | "valorOutrasDespesas" | "descontoValor"
>;

/**
 * The note of received goods: an existing one, that of the authority, or one made from the goods. The latter collects further goods of the same
 * note, and is replaced when the XML arrives.
 */
export function expectNote(context: Context, arrived: ArrivedNote): NfeJson {
  const { chave = "", pessoa = {} } = arrived;
  return context.transaction(() => {
    const known = findIncoming(context, arrived, pessoa);
    const xml = !known && chave && fetchByKey(context, chave);
    if (xml) return receiveNote(context, xml).note;
    if (known && !(known.entradaSemXml && known.situacao === "PENDENTE")) return known;
    const { id: userId, name: userName = "Sistema" } = context.caller.user ?? {};
    const added = (member: "valorFrete" | "valorSeguro" | "valorOutrasDespesas" | "descontoValor") =>
      sum([known?.[member], arrived[member]]);
    const note = withTotals(
      withAmounts({
        tipo: "nfeentrada",
        tipoOperacao: "s",
        finalidadeEmissao: "nor",
        naturezaOperacao: "",
        situacao: "PENDENTE",
        entradaSemXml: true,
        userId,
        userName,
        dataHoraEmissao: new Date().toISOString(),
        ...known,
        ...(known ? { chave: known.chave || chave } : arrived),
        produtos: [...(known?.produtos ?? []), ...(arrived.produtos ?? [])],
        valorFrete: added("valorFrete"),
        valorSeguro: added("valorSeguro"),
        valorOutrasDespesas: added("valorOutrasDespesas"),
        descontoValor: added("descontoValor"),
      }),
    );
    return known ? keepNote(context, note, { version: true }) : notes(context).create(note);
  });
}

/** Downloads a note to the company from the authority. */
export function fetchByKey(context: Context, chave: string): string {
  const known = knownNote(context.store, chave);
  const { cnpj } = issuerOf(context);
  if (!known || known.recipient !== cnpj || !isCalledBy(context, cnpj)) return "";
  return readXmlFile(context.store, "", "authority", chave);
}

/** Restores the lost XML of a supplier's note from the authority, or from a file that was sent again. */
export function bringBackXml(context: Context, { chave = "" }: NfeJson, sent?: string): void {
  const { store, orgId } = context;
  if (readXmlFile(store, orgId, "received", chave)) return;
  const xml = sent ?? fetchByKey(context, chave);
  if (xml) keepXml(store, orgId, "received", chave, xml);
}
