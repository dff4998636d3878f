/** The ICMS and IPI books of a month, from its fiscal notes. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeJson, type NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addDays, addMonths } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { SALE_RETURN } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind, ownNotes } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { bookValue } from "./bookValue.ts";
import { amount, fileDay, SpedFile } from "./spedFile.ts";
import { IpiBook, makesGoods } from "./spedIpi.ts";
import { StateBooks } from "./spedStates.ts";
import { entryOperation } from "./shared/tables.ts";

/** Versions of the layout, by the first month for which each is used. */
const versions: [from: string, version: string][] = [
  ["2026-01", "020"],
  ["2025-01", "019"],
  ["2024-01", "018"],
  ["", "017"],
];

const situations: Record<string, string> = { AUTORIZADA: "00", CANCELADA: "02", DENEGADA: "04", INUTILIZADA: "05" };
/** A supplier's code as its buyer sees it: a tax that was withheld is paid, and codes of the Simples would mean something else here. */
const bought: Record<string, string> = {
  "10": "60",
  "30": "60",
  "70": "60",
  "103": "40",
  "201": "60",
  "202": "60",
  "203": "60",
  "300": "41",
  "400": "41",
  "500": "60",
};
/** The company's table of entries decides, unless it only says that goods are taxed: how, the supplier knows better. */
function enteredUnder({ entradaIcmsCst = "", impostos }: NfeProdutoJson, isSimples: boolean): string {
  const cst = impostos?.icms?.cst ?? "";
  // It may have spoken in the words of the Simples, which the company has left since.
  const own = entradaIcmsCst.length === 3 && !isSimples ? bought[entradaIcmsCst] : entradaIcmsCst;
  return own && !["00", "102"].includes(own) ? own : (bought[cst] ?? (cst.length === 3 ? "90" : cst));
}
/** The company's own code, also on notes of the time when it was in the Simples. */
const issuedUnder = (cst = "", isSimples: boolean): string =>
  isSimples || cst.length !== 3 ? cst : /^20/.test(cst) ? "10" : (bought[cst] ?? "90");
/** Goods that come back take back what their sale was charged, under its own code; returns of the Simples say it in other ones. */
const returnedUnder = ({ impostos }: NfeProdutoJson): string => {
  const cst = impostos?.icms?.cst ?? "";
  return cst.length === 3 ? "90" : cst;
};
/** What the company uses itself, and what carries no ICMS or one that is paid for good, gives no credit. */
const withoutCredit = (cfop: string, code: string): boolean =>
  /^[123](40[67]|55[1267])$/.test(cfop) || /(40|41|50|60)$/.test(code);
/** Nor does any of it become due when such goods go back to their supplier. */
const withoutDebit = (cfop: string): boolean => /^[56](41[0-3]|66[0-2])$/.test(cfop);
/** Codes of the Simples have three digits, and no origin before them. */
const situationOf = (origin = "", cst = ""): string => (cst.length === 3 ? cst : `${origin || "0"}${cst || "90"}`);
const freights: Record<string, string> = { emi: "0", des: "1", ter: "2" };

/** Taxes that were not used up. */
export interface Credits {
  icms: number;
  ipi: number;
}

export interface Books {
  text: string;
  lines: number;
  notes: number;
  credit: Credits;
  avisos: string[];
}

interface Sums {
  operation: Cents;
  base: Cents;
  icms: Cents;
  stBase: Cents;
  st: Cents;
  reduction: Cents;
  ipi: Cents;
}

const names = (list: readonly string[], most = 5) =>
  `${list.slice(0, most).join(", ")}${list.length > most ? ` e mais ${list.length - most}` : ""}`;

export function writeBooks(
  context: Context,
  { competencia = "", finalidade, perfil }: SpedFiscalJson,
  creditBefore: Credits,
): Books {
  const first = `${competencia}-01`;
  const last = addDays(addMonths(first, 1), -1);
  const issuer = issuerOf(context);
  const file = new SpedFile();
  const isSimples = issuer.regime !== "NORMAL";

  const people = new Map<string, NfePessoaJson>();
  const items = new Map<string, NfeProdutoJson>();
  const units = new Set<string>();
  const states = new StateBooks(issuer.uf);
  const ipiBook = new IpiBook();
  let [debits, credits, notes] = [0, 0, 0];

  const partner = (pessoa: NfePessoaJson = {}): string => {
    const document = onlyCpfCnpj(pessoa.cpfCnpj);
    if (!document && !pessoa.nome) return "";
    const code = document || (pessoa.id ?? "").slice(-12);
    if (!people.has(code)) people.set(code, pessoa);
    return code;
  };

  /** Goods go under the company's own code: suppliers have the same ones for different things. */
  const products = context.records(ProdutoSchema);
  const codes = new Map<string, string>();
  function codeOf({ produtoId = "", codigo = "" }: NfeProdutoJson, supplier: string, place: number): string {
    if (!produtoId) return `${supplier}-${codigo || place}`;
    const known = codes.get(produtoId);
    if (known) return known;
    const own = products.find(produtoId)?.codigoProduto ?? "";
    const code = own && !items.has(own) ? own : produtoId;
    codes.set(produtoId, code);
    return code;
  }

  const during = (fieldName: string): FilterConditionJson[] => [
    { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: first },
    { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: last },
  ];
  const orderBy = [{ fieldName: "dataHoraEmissao" }];
  const store = context.records(NfeSchema);
  /** Goods that go back to their supplier bear his. */
  const chargesIpi = (): boolean => {
    const conditions: FilterConditionJson[] = [
      { fieldName: "valorIpi", operator: "GTE", value: "0.01" },
      { fieldName: "finalidadeEmissao", value: "dev", not: true },
    ];
    return store.exists({
      match: { tipo: "nfe", situacao: "AUTORIZADA" },
      conditions: [...during("dataHoraEmissao"), ...conditions],
    });
  };
  const isIndustry = !isSimples && (makesGoods(issuer.config.dfe?.cnaePrincipal?.codigo) || chargesIpi());

  function book(note: NfeJson): void {
    const { isIncoming, isConsumerNote: isConsumer, model } = noteKind(note.tipo);
    const isSaleReturn = isIncoming && note.naturezaOperacao === SALE_RETURN;
    const isToSupplier = !isIncoming && note.finalidadeEmissao === "dev" && note.tipoOperacao === "s";
    const situation = isIncoming ? "00" : situations[note.situacao ?? ""]!;
    const head = [isIncoming || note.tipoOperacao === "e" ? "0" : "1", isIncoming ? "1" : "0"];
    notes++;
    if (situation !== "00") {
      file.add(
        "C100",
        ...head,
        "",
        model,
        situation,
        note.serie,
        note.numero,
        note.chave,
        ...Array<string>(20).fill(""),
      );
      return;
    }
    const issued = dayOf(note.dataHoraEmissao!);
    const entered = isIncoming
      ? dayOf(note.entradaDataHoraAceiteRejeicao ?? note.dataHoraEmissao!)
      : dayOf(note.dataHoraSaida ?? note.dataHoraEmissao!);
    const money = (value: Decimal) => amount(value);
    // Consumer notes leave out what concerns companies.
    const business = (value: Decimal) => (isConsumer ? "" : amount(value));
    const rows = (note.produtos ?? []).map((item) => {
      const { icms = {} } = item.impostos ?? {};
      const cfop = isIncoming
        ? entryOperation(context, item.cfop ?? "", item.naturezaOperacao || note.naturezaOperacao).cfop
        : (item.cfop ?? "");
      const code = situationOf(
        icms.origem,
        isSaleReturn
          ? returnedUnder(item)
          : isIncoming
            ? enteredUnder(item, isSimples)
            : issuedUnder(icms.cst, isSimples),
      );
      const counts = isIncoming ? !(isSimples || withoutCredit(cfop, code)) : !(isToSupplier && withoutDebit(cfop));
      return {
        item,
        cfop,
        code,
        rate: counts && icms.valor ? icms.aliquota : 0,
        base: counts ? toCents(icms.baseValor as Decimal) : 0,
        icms: counts ? toCents(icms.valor as Decimal) : 0,
      };
    });
    const inAll = (member: "base" | "icms") => money(fromCents(rows.reduce((cents, row) => cents + row[member], 0)));
    file.add(
      "C100",
      ...head,
      isConsumer ? "" : partner(note.pessoa),
      model,
      situation,
      note.serie,
      note.numero,
      note.chave,
      fileDay(issued),
      isConsumer ? "" : fileDay(entered),
      money(note.total as Decimal),
      note.duplicatas?.length ? "1" : "0",
      money(note.totalDesconto as Decimal),
      "0,00",
      money(note.subtotal as Decimal),
      freights[note.transpModFrete ?? ""] ?? "9",
      money(note.totalFrete as Decimal),
      money(note.totalSeguro as Decimal),
      money(note.totalOutrasDespesas as Decimal),
      inAll("base"),
      inAll("icms"),
      business(note.valorIcmsStBc as Decimal),
      business(note.valorIcmsSt as Decimal),
      business(note.valorIpi as Decimal),
      business(note.valorPis as Decimal),
      business(note.valorCofins as Decimal),
      business(0),
      business(0),
    );
    if (isSaleReturn) states.add({ ...note, tipoOperacao: "e" });
    // What a supplier had withheld goes back to him, and is not owed to a state.
    if (!isIncoming && !isToSupplier) {
      const { destination, origin, poverty } = states.add(note);
      if (destination || poverty)
        file.add("C101", ...[poverty, destination, origin].map((cents) => money(fromCents(cents))));
    }

    const sums = new Map<string, Sums>();
    rows.forEach(({ item, cfop, code, rate, ...own }, index) => {
      const { icms = {}, ipi = {}, pis = {}, cofins = {} } = item.impostos ?? {};
      // Consumer notes have no place for it.
      const ipiCode = isIndustry && !isConsumer ? ipiBook.add(item, cfop) : "";
      if (isIncoming) {
        const key = codeOf(item, onlyCpfCnpj(note.pessoa?.cpfCnpj), index + 1);
        if (!items.has(key)) items.set(key, item);
        const unit = (item.un || "UN").toUpperCase();
        units.add(unit);
        file.add(
          "C170",
          index + 1,
          key,
          "",
          amount(item.quantidade as Decimal, 5),
          unit,
          money(item.total as Decimal),
          money(item.descontoRateado as Decimal),
          "0",
          code,
          cfop,
          "",
          money(fromCents(own.base)),
          money(rate as Decimal),
          money(fromCents(own.icms)),
          money(icms.stBaseValor as Decimal),
          money(icms.stAliquota as Decimal),
          money(icms.stValor as Decimal),
          "0",
          ipiCode,
          "",
          money(ipi.baseValor as Decimal),
          money(ipi.aliquota as Decimal),
          money(ipi.valor as Decimal),
          "",
          money(pis.baseValor as Decimal),
          amount(pis.aliquota as Decimal, 4),
          "",
          "",
          money(pis.valor as Decimal),
          "",
          money(cofins.baseValor as Decimal),
          amount(cofins.aliquota as Decimal, 4),
          "",
          "",
          money(cofins.valor as Decimal),
          "",
          "",
        );
      }
      const key = `${code}|${cfop}|${money(rate as Decimal)}`;
      const sum = sums.get(key) ?? { operation: 0, base: 0, icms: 0, stBase: 0, st: 0, reduction: 0, ipi: 0 };
      sum.operation += bookValue(item);
      sum.base += own.base;
      sum.icms += own.icms;
      sum.stBase += toCents(icms.stBaseValor as Decimal);
      sum.st += toCents(icms.stValor as Decimal);
      const reduction = Number(icms.reducaoBase ?? 0);
      if (reduction > 0 && reduction < 100) sum.reduction += Math.round((own.base * reduction) / (100 - reduction));
      sum.ipi += toCents(ipi.valor as Decimal);
      sums.set(key, sum);
    });
    for (const [key, { operation, base, icms, stBase, st, reduction, ipi }] of sums) {
      const cents = [operation, base, icms, stBase, st, reduction, ipi].map((value) => money(fromCents(value)));
      file.add("C190", ...key.split("|"), ...cents, "");
      if (head[0] === "0") credits += icms;
      else debits += icms;
    }
  }

  for (const note of store.iterate({
    match: { tipo: ownNotes, situacao: Object.keys(situations) },
    conditions: during("dataHoraEmissao"),
    orderBy,
  }))
    book(note);
  for (const note of store.iterate({
    match: { tipo: "nfeentrada", situacao: "ACEITA" },
    conditions: during("entradaDataHoraAceiteRejeicao"),
    orderBy,
  }))
    book(note);

  // --- Who, what and in which units

  const { contador = {} } = issuer.config.dfe ?? {};
  const [since, version] = versions.find(([from]) => competencia >= from)!;
  const year = competencia.slice(0, 4);
  const isCompany = issuer.cnpj.length === 14;
  file.add(
    "0000",
    version,
    finalidade || "0",
    fileDay(first),
    fileDay(last),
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
  // Made from other goods, as most industries do.
  if (isIndustry) file.add("0002", "00");
  file.add(
    "0005",
    issuer.fantasia || issuer.nome,
    issuer.cep.replace(/\D/g, ""),
    issuer.endereco,
    issuer.numero,
    "",
    issuer.bairro,
    issuer.telefone,
    "",
    issuer.config.email,
  );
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
  const withoutCity: string[] = [];
  for (const [code, pessoa] of people) {
    if (!pessoa.endCidadeCod) withoutCity.push(pessoa.nome ?? code);
    const document = onlyCpfCnpj(pessoa.cpfCnpj);
    const ie = pessoa.isentoIe ? "" : (pessoa.ie ?? "").replace(/\D/g, "");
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
  for (const unit of units) file.add("0190", unit, `Unidade ${unit}`);
  const withoutNcm: string[] = [];
  for (const [code, item] of items) {
    const product = item.produtoId ? products.find(item.produtoId) : undefined;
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
      item.naturezaOperacao === "Uso e consumo" ? "07" : "00",
      ncm,
      "",
      ncm.slice(0, 2),
      "",
      "",
      item.codigoCest,
    );
  }

  // --- What is owed

  const before = toCents(creditBefore.icms);
  const balance = debits - credits - before;
  const [due, credit] = [Math.max(0, balance), Math.max(0, -balance)].map(fromCents);
  const zero = "0,00";
  file.add("E100", fileDay(first), fileDay(last));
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
    amount(creditBefore.icms),
    amount(due),
    zero,
    amount(due),
    amount(credit),
    zero,
  );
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
  const isOwing = states.write(file, { first, last, due: payment }) || due > 0;
  const ipiCredit = isIndustry ? ipiBook.write(file, { first, last }, creditBefore.ipi) : 0;
  file.add("1010", ...Array<string>(13).fill("N"));

  const avisos = [
    ...(isSimples
      ? ["Empresas do Simples Nacional em geral não entregam o SPED Fiscal. Confirme com o contador."]
      : []),
    ...(notes ? [] : ["Não há notas neste mês: o arquivo sai sem movimento."]),
    // Each year has a version of its own.
    ...(since && since.slice(0, 4) < year
      ? [
          `A versão do leiaute do SPED para ${year} ainda não está no sistema, e o arquivo saiu com a ${version}. Confira no validador da Receita antes de entregar, ou atualize o sistema.`,
        ]
      : []),
    ...(competencia.endsWith("-02") && !isSimples
      ? [
          `O arquivo de fevereiro entrega também o inventário de 31/12/${Number(year) - 1} (bloco H), que não sai neste arquivo. Gere a lista em Inventários e inclua no validador da Receita.`,
        ]
      : []),
    ...(contador.nome && accountant && contador.crc
      ? []
      : ["Faltam dados do contador (nome, CPF ou CNPJ e CRC) nas configurações da empresa."]),
    ...(isIndustry
      ? [
          "Indústrias informam também o estoque do fim do mês (bloco K), que este arquivo não traz. Combine com o contador.",
        ]
      : []),
    ...(issuer.ie ? [] : ["Falta a inscrição estadual da empresa."]),
    ...(withoutNcm.length ? [`Itens sem NCM: ${names(withoutNcm)}.`] : []),
    ...(withoutCity.length ? [`Participantes sem o código do município: ${names(withoutCity)}.`] : []),
    ...(isOwing
      ? [
          "Informe no programa validador o código de receita e o vencimento do ICMS a recolher, que mudam em cada estado.",
        ]
      : []),
  ];
  return { ...file.finish(), notes, credit: { icms: credit, ipi: ipiCredit }, avisos };
}
