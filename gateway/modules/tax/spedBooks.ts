/** The ICMS and IPI books of a month (SPED Fiscal), made from its fiscal notes. */
import { BicoSchema } from "#schema/bico/bico_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { addDays, addMonths } from "../../../src/core/money/dueDates.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { ownNotes } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { wasSimples } from "../nfe/shared/pastRegime.ts";
import { isCancelledByIssuer } from "../nfe/shared/issuerCancelled.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { amount, fileDay, SpedFile } from "./spedFile.ts";
import { addFreights } from "./spedFreights.ts";
import { IpiBook, makesGoods } from "./spedIpi.ts";
import { NoteBooks, situations } from "./spedNotes.ts";
import { StateBooks } from "./spedStates.ts";

/** Versions of the SPED layout, by the first month of their use. */
const versions: [from: string, version: string][] = [
  ["2026-01", "020"],
  ["2025-01", "019"],
  ["2024-01", "018"],
  ["", "017"],
];

/** Tax credits left for the next month. */
export interface Credits {
  /**
   * In currency units, not cents: addBalance turns it into cents before subtracting.
   */
  icms: number;
  ipi: number;
  /** Of withheld taxes and rate differences, by kind and state. */
  states: Record<string, number>;
}

/**
 * `credit` has the same shape as `creditBefore`, so the result of one month can be handed to the
 * run for the next. `lines` counts the whole text, with the index and the closing record.
 */
export interface Books {
  text: string;
  lines: number;
  /**
   * Notes and freights together, with cancelled freights included. At 0, the warning about a file
   * without movement appears.
   */
  notes: number;
  credit: Credits;
  avisos: string[];
}

/**
 * Keeps a warning short: of eight names, with the usual limit of 5, it gives the first five and
 * then "e mais 3".
 */
const names = (list: readonly string[], most = 5) =>
  `${list.slice(0, most).join(", ")}${list.length > most ? ` e mais ${list.length - most}` : ""}`;

/**
 * Text in year-first order, so versionOf can compare months as strings and warningsOf can cut the
 * year out of them.
 */
interface Month {
  competencia: string;
  first: string;
  last: string;
}

type Issuer = ReturnType<typeof issuerOf>;

/**
 * Goes through the notes and freights first, since they fill the books, then writes the company
 * and, from what was gathered, the partners, units and goods. The balances come after that because
 * they need the full debits, and the warnings need the results of all these steps. SpedFile sorts
 * records into blocks by their first character but keeps the order of the calls within a block, so
 * calls that write to the same block can't be swapped freely.
 */
export function writeBooks(context: Context, request: SpedFiscalJson, creditBefore: Credits): Books {
  const { competencia = "" } = request;
  const first = `${competencia}-01`;
  // The first day of the next month less one day fits months of any length: 2026-02-01 becomes
  // 2026-03-01, then 2026-02-28.
  const month: Month = { competencia, first, last: addDays(addMonths(first, 1), -1) };
  const issuer = issuerOf(context);
  const isSimples = wasSimples(context, competencia);
  // True only in the month right after the company left the Simples regime: for "2026-01" it also
  // asks about "2025-12". It serves the warning about the opening inventory.
  const isFirst = !isSimples && wasSimples(context, addMonths(first, -1).slice(0, 7));
  const file = new SpedFile();
  // Takes the field name because the month of a document hangs on different dates: the issue of
  // own notes and freights, the acceptance of suppliers' notes, the competence of service notes.
  // Both limits are included.
  const during = (fieldName: string): FilterConditionJson[] => [
    { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: month.first },
    { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: month.last },
  ];
  const orderBy = [{ fieldName: "dataHoraEmissao" }];
  const store = context.records(NfeSchema);
  /** Whether own sales have IPI. Returns to suppliers don't count, since they have the supplier's IPI. */
  const chargesIpi = (): boolean => {
    // 0.01 is the least amount above zero, so notes with an IPI of 0 don't make the company an
    // industry.
    const conditions: FilterConditionJson[] = [
      { fieldName: "valorIpi", operator: "GTE", value: "0.01" },
      { fieldName: "finalidadeEmissao", value: "dev", not: true },
    ];
    return store.exists({
      match: { tipo: "nfe", situacao: "AUTORIZADA" },
      conditions: [...during("dataHoraEmissao"), ...conditions],
    });
  };
  // The query in chargesIpi runs only if the main activity doesn't already settle the matter. The
  // result decides on the IPI book, the activity field of record 0000, record 0002 and some
  // warnings.
  const isIndustry = !isSimples && (makesGoods(issuer.config.dfe?.cnaePrincipal?.codigo) || chargesIpi());

  const states = new StateBooks(issuer.uf, creditBefore.states);
  const ipi = isIndustry ? new IpiBook() : undefined;
  // Shared by all the steps below: notes and freights add to its totals and partners, and the
  // records of block 0 and the balance are read from it.
  const books = new NoteBooks(context, file, { isSimples, ipi, states });
  for (const note of store.iterate({
    match: { tipo: ownNotes, situacao: Object.keys(situations) },
    conditions: during("dataHoraEmissao"),
    orderBy,
  }))
    books.add(note);
  const cancelled: string[] = [];
  // Chosen by the day of acceptance, not of issue: a note issued on January 28 and accepted on
  // February 3 enters the books of February. The sorting still goes by the day of issue.
  for (const note of store.iterate({
    match: { tipo: "nfeentrada", situacao: "ACEITA" },
    conditions: during("entradaDataHoraAceiteRejeicao"),
    orderBy,
  })) {
    // Cancellation is tested first, so a cancelled note is reported even if its `tipoOperacao`
    // would have left it out anyway.
    if (isCancelledByIssuer(note)) cancelled.push(`${note.numero} de ${note.pessoa?.nome}`);
    // Leave out entry notes that the supplier made for returned goods: they belong to his books.
    else if (note.tipoOperacao !== "e") books.add(note);
  }
  // Only for a warning, since nothing here reaches the books. These notes are still pending, so
  // they are picked by their day of issue.
  const waiting = store
    .list({ match: { tipo: "nfeentrada", situacao: "PENDENTE" }, conditions: during("dataHoraEmissao"), orderBy })
    .map(({ numero, pessoa }) => `${numero} de ${pessoa?.nome}`);
  const freights = addFreights(context, file, during("dataEmissao"), {
    isSimples,
    uf: issuer.uf,
    // Payers of freights get their codes from the same place as the partners of notes, so
    // addPartners has to wait until the freights are done.
    partner: (person) => books.partner(person),
  });
  // Must come before addBalance, which reads the total from `books`. Both are in cents: notes with
  // 100000 and freights with 12000 give debits of 112000.
  books.debits += freights.debits;
  books.notes += freights.count;

  // Must be the first call to add a record of block 0, because `finish` takes the first one there
  // as record 0000 and puts it before the block's opening.
  addCompany(file, issuer, month, request, isIndustry);
  const withoutCity = addPartners(file, books.people);
  for (const unit of books.units) file.add("0190", unit, `Unidade ${unit}`);
  const withoutNcm = addGoods(file, books.items, context);
  // Lists an item only if its purchases used at least two different units, such as "CX" and "UN".
  // Without a name, its key is shown.
  const inSeveralUnits = [...books.boughtBy].flatMap(([key, units]) =>
    units.size > 1 ? books.items.get(key)?.produtoNomeNfe || key : [],
  );

  // The credit from before is in currency units here, while the totals in `books` are in cents.
  // `payment` is handed on so that the states' taxes use the same day.
  const { due, credit, payment } = addBalance(file, books, month, creditBefore.icms);
  const ofStates = states.write(file, { first, last: month.last, due: payment });
  const isOwing = ofStates.isOwing || due > 0;
  // Without an IPI book there is nothing to write, and the credit handed on is 0.
  const ipiCredit = ipi?.write(file, { first, last: month.last }, creditBefore.ipi) ?? 0;
  // The third place says whether the company sells fuels.
  const sellsFuel = context.records(BicoSchema).exists();
  // Written in every month, so block 1 is never marked as empty. The flags add up to 13: two, the
  // one for fuels, and ten more.
  file.add("1010", "N", "N", sellsFuel ? "S" : "N", ...Array<string>(10).fill("N"));

  const hasServed = context
    .records(NfseSchema)
    .exists({ match: { situacao: "SITUACAO_AUTORIZADA" }, conditions: during("dataCompetencia") });
  const ofServices = hasServed
    ? " As NFS-e não fazem parte dele. Confirme com o contador se a empresa precisa entregá-lo."
    : "";
  // Each condition adds its text or an empty list, so the order here is the order in which the
  // user gets them. None of them changes the file.
  const avisos = [
    ...(isSimples
      ? ["Empresas do Simples Nacional em geral não entregam o SPED Fiscal. Confirme com o contador."]
      : []),
    ...(books.notes ? [] : [`Não há notas de mercadorias neste mês: o arquivo sai sem movimento.${ofServices}`]),
    ...(freights.substitutes.length
      ? [
          `CT-e de substituição neste mês: ${names(freights.substitutes.map(String))}. O ICMS dos CT-e substituídos também foi declarado, no mês de cada um: o contador o estorna por um ajuste.`,
        ]
      : []),
    ...(freights.elsewhere.length
      ? [
          `CT-e de transportes que começam em outro estado: ${names(freights.elsewhere)}. O ICMS deles é pago a esse estado por guia (GNRE) e não entra nesta apuração.`,
        ]
      : []),
    ...(books.ownUse && !isSimples
      ? [
          `Compras em outros estados para uso próprio: ${formataDinheiro(fromCents(books.ownUse))}. O diferencial de alíquota (DIFAL) delas não está no ICMS a recolher: o contador o lança por um ajuste.`,
        ]
      : []),
    ...(sellsFuel
      ? ["O arquivo não traz a movimentação de combustíveis (registros 1300 a 1370). O contador a inclui pelo LMC."]
      : []),
    ...warningsOf(issuer, month, { isSimples, isFirst, isIndustry }),
    ...(isIndustry && books.hasConsumerNotes
      ? [
          "As NFC-e não levam IPI. Se a empresa vende no balcão o que fabrica ou importa, o contador confere o IPI dessas vendas.",
        ]
      : []),
    ...(cancelled.length
      ? [`Notas aceitas que o fornecedor cancelou ficam fora do arquivo: ${names(cancelled)}. Desfaça o aceite delas.`]
      : []),
    ...(waiting.length
      ? [
          `Notas de fornecedores que esperam o aceite ficam fora do arquivo${isSimples ? "" : ", com o crédito delas"}: ${names(waiting)}. Aceite as que chegaram neste mês e gere o arquivo de novo.`,
        ]
      : []),
    ...(inSeveralUnits.length
      ? [
          `Itens comprados em mais de uma unidade: ${names(inSeveralUnits)}. O contador inclui os fatores de conversão (registro 0220).`,
        ]
      : []),
    ...(withoutNcm.length ? [`Itens sem NCM: ${names(withoutNcm)}.`] : []),
    ...(withoutCity.length ? [`Participantes sem o código do município: ${names(withoutCity)}.`] : []),
    ...(isOwing
      ? [
          "Informe no programa validador o código de receita e o vencimento do ICMS a recolher, que mudam em cada estado.",
        ]
      : []),
  ];
  // `finish` must run after the last `add` and only once: it counts the records for the index and
  // takes record 0000 out of its block.
  return {
    ...file.finish(),
    notes: books.notes,
    credit: { icms: credit, ipi: ipiCredit, states: ofStates.credits },
    avisos,
  };
}

/**
 * Takes the first entry that isn't later than the month, so the list must stay sorted from newest
 * to oldest. "2025-07" is before "2026-01" but not before "2025-01", which gives "019". The entry
 * with an empty month matches whatever is left, so a version is always found.
 */
const versionOf = ({ competencia }: Month) => versions.find(([from]) => competencia >= from)!;

/**
 * Fields are known by their position alone, so the empty strings hold places and must not be
 * dropped.
 */
function addCompany(
  file: SpedFile,
  issuer: Issuer,
  month: Month,
  { finalidade, perfil }: SpedFiscalJson,
  isIndustry: boolean,
): void {
  const { contador = {} } = issuer.config.dfe ?? {};
  const [, version] = versionOf(month);
  const isCompany = issuer.cnpj.length === 14;
  file.add(
    "0000",
    version,
    finalidade || "0",
    fileDay(month.first),
    fileDay(month.last),
    issuer.nome,
    isCompany ? issuer.cnpj : "",
    isCompany ? "" : issuer.cnpj,
    issuer.uf,
    issuer.ie,
    issuer.cidadeCodigo,
    issuer.im,
    "",
    perfil || "A",
    isIndustry ? "0" : "1",
  );
  // Manufacturing from other goods, the usual kind of industry.
  if (isIndustry) file.add("0002", "00");
  file.add(
    "0005",
    issuer.fantasia || issuer.nome,
    onlyNumber(issuer.cep),
    issuer.endereco,
    issuer.numero,
    "",
    issuer.bairro,
    issuer.telefone,
    "",
    issuer.config.email,
  );
  // The length decides the field: 11 characters go in as CPF, 14 as CNPJ, and with any other
  // length both stay empty.
  const accountant = onlyCpfCnpj(contador.cpfCnpj);
  file.add(
    "0100",
    contador.nome,
    accountant.length === 11 ? accountant : "",
    contador.crc,
    accountant.length === 14 ? accountant : "",
    "",
    "",
    "",
    "",
    "",
    contador.telefone,
    "",
    contador.email,
    issuer.cidadeCodigo,
  );
}

/** Adds the partners (record 0150), and returns the names of those without a city code. */
function addPartners(file: SpedFile, people: NoteBooks["people"]): string[] {
  const withoutCity: string[] = [];
  for (const [code, pessoa] of people) {
    // The partner is written all the same; the name only goes into a warning.
    if (!pessoa.endCidadeCod) withoutCity.push(pessoa.nome ?? code);
    const document = onlyCpfCnpj(pessoa.cpfCnpj);
    // An exempt partner gets an empty field even if the register holds some text for it.
    const ie = pessoa.isentoIe ? "" : onlyNumber(pessoa.ie);
    file.add(
      "0150",
      code,
      pessoa.nome,
      "1058",
      document.length === 14 ? document : "",
      document.length === 11 ? document : "",
      ie,
      pessoa.endCidadeCod,
      "",
      pessoa.endEndereco,
      pessoa.endNumero,
      "",
      pessoa.endBairro,
    );
  }
  return withoutCity;
}

/**
 * Checked before the product and the CFOP, so a purchase for own use stays "07" even if the
 * product is marked as material.
 */
const ownKinds: Record<string, string> = { "Uso e consumo": "07", Despesa: "07", "Ativo imobilizado": "08" };
/** The item's kind in the layout: for own use, such as a machine, material for production, or for resale. */
function kindOf({ naturezaOperacao = "", cfop = "" }: NfeProdutoJson, product?: ProdutoJson): string {
  if (ownKinds[naturezaOperacao]) return ownKinds[naturezaOperacao];
  // The mark on the product is enough by itself. Otherwise the CFOP of the purchase decides:
  // "1101" and "2101" give "01", while "1102" gives "00".
  return product?.insumo || /^[123](101|111|116|120|122)$/.test(cfop) ? "01" : "00";
}

/** Adds the products, and returns the names of those without an NCM. */
function addGoods(file: SpedFile, items: NoteBooks["items"], context: Context): string[] {
  const products = context.records(ProdutoSchema);
  const withoutNcm: string[] = [];
  for (const [code, item] of items) {
    const product = item.produtoId ? products.find(item.produtoId) : undefined;
    // What the note says wins over the product's register, which only fills a gap.
    const ncm = item.ncm || product?.ncm || "";
    const name = item.produtoNomeNfe || item.produtoNome || product?.nome || code;
    if (!ncm) withoutNcm.push(name);
    file.add(
      "0200",
      code,
      name,
      item.codigoEan,
      "",
      (item.un || "UN").toUpperCase(),
      kindOf(item, product),
      ncm,
      "",
      ncm.slice(0, 2),
      "",
      "",
      item.codigoCest,
    );
  }
  return withoutNcm;
}

/** Adds the month's ICMS balance: what is due, or the credit for the next month. */
function addBalance(
  file: SpedFile,
  { debits, credits }: NoteBooks,
  { competencia, first, last }: Month,
  before: number,
) {
  // In cents; above zero is tax due, below zero is credit. Debits of 100000, credits of 70000 and
  // 50.00 from before leave 25000, so 250.00 is due. With credits of 120000 it is -25000, and
  // 250.00 goes to the next month.
  const balance = debits - credits - toCents(before);
  const [due, credit] = [Math.max(0, balance), Math.max(0, -balance)].map(fromCents);
  const zero = "0,00";
  file.add("E100", fileDay(first), fileDay(last));
  // With no adjustments or deductions, those fields are zero and the amount due appears twice,
  // before and after deductions.
  file.add(
    "E110",
    amount(fromCents(debits)),
    zero,
    zero,
    zero,
    amount(fromCents(credits)),
    zero,
    zero,
    zero,
    amount(before),
    amount(due),
    zero,
    amount(due),
    amount(credit),
    zero,
  );
  // The 8th of the next month: 2026-01-01 becomes 2026-02-01, then 2026-02-08. It only fills the
  // field, as the real day differs by state and a warning asks the user to enter it.
  const payment = addDays(addMonths(first, 1), 7);
  if (due)
    file.add(
      "E116",
      "000",
      amount(due),
      fileDay(payment),
      "",
      "",
      "",
      "",
      "",
      competencia.split("-").reverse().join(""),
    );
  return { due: due!, credit: credit!, payment };
}

const inventoryText = (file: string, day: string) =>
  `${file} entrega também o inventário de ${dayText(day)} (bloco H), que não sai neste arquivo. Gere a lista em Inventários e inclua no validador da Receita.`;

/** Warnings about what the accountant should check before he hands in the file. */
function warningsOf(
  issuer: Issuer,
  month: Month,
  { isSimples, isFirst, isIndustry }: { isSimples: boolean; isFirst: boolean; isIndustry: boolean },
): string[] {
  const { contador = {} } = issuer.config.dfe ?? {};
  // For "2027-03" the newest entry starts in 2026, an earlier year, so the warning appears. The
  // oldest entry has no starting month and doesn't cause it.
  const [since, version] = versionOf(month);
  const year = month.competencia.slice(0, 4);
  return [
    // Warn if the layout version of this year is not known yet.
    ...(since && since.slice(0, 4) < year
      ? [
          `A versão do leiaute do SPED para ${year} ainda não está no sistema, e o arquivo saiu com a ${version}. Confira no validador da Receita antes de entregar, ou atualize o sistema.`,
        ]
      : []),
    ...(month.competencia.endsWith("-02") && !isSimples
      ? [inventoryText("O arquivo de fevereiro", `${Number(year) - 1}-12-31`)]
      : []),
    ...(isFirst
      ? [inventoryText("É o primeiro mês em que a empresa apura o ICMS: o arquivo", addDays(month.first, -1))]
      : []),
    ...(contador.nome && onlyCpfCnpj(contador.cpfCnpj) && contador.crc
      ? []
      : ["Faltam dados do contador (nome, CPF ou CNPJ e CRC) nas configurações da empresa."]),
    ...(isIndustry
      ? [
          "Indústrias informam também o estoque do fim do mês (bloco K), que este arquivo não traz. Combine com o contador.",
        ]
      : []),
    ...(issuer.ie ? [] : ["Falta a inscrição estadual da empresa."]),
  ];
}
