/** Import and export of titles. */
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { ImportErrorGroupJson, ImportRequestJson } from "#schema/contas/operations_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import type { ExportFormatJson } from "#schema/exports/exports_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { isDeepStrictEqual } from "node:util";
import type { TableColumn } from "../../../src/core/fields/table.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { onlyCpfCnpj, plainName, withoutZeros, withZeros } from "../../../src/core/format/text.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, split, toCents } from "../../../src/core/money/money.ts";
import {
  checkTwins,
  openAmount,
  titleColumns,
  titleImportColumns,
  type ImportedTitle,
} from "../../../src/modules/titles/shared/columns.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { titleKinds, type TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import { readDocument } from "../../../src/modules/people/shared/columns.ts";
import { noteNumber } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { hasRole, joinTags } from "../../../src/modules/people/shared/roles.ts";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import { Content, EventStream } from "../../core/content.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { exportTable } from "../../core/exports.ts";
import { readTable, takeManyLines, wholly } from "../../core/imports.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { publish } from "../../core/realtime.ts";
import { keepReadOnly, newId } from "../../core/records.ts";
import { path, rule } from "../../core/rules.ts";
import { chart, groupsOthers, makeAccount } from "../cash/shared/chart.ts";
import { orders } from "../orders/shared/orders.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { billedByContract } from "./billedTwice.rules.ts";
import { isBooked, settled } from "./shared/debt.ts";
import { titleFilter } from "./shared/queries.ts";
import { demandTitleRight, kindOf } from "./rights.ts";
import { broughtDebt, dateBack, describe, titleLabel, titles } from "./shared/titles.ts";
import { createTitles, updateTitle } from "./titles.rules.ts";
import { whileRunning } from "../../core/starting.ts";

// --- Import

/** Finds or creates the records that a line of the file names, or says which one is missing. */
class Names {
  private readonly context: Context;
  private readonly options: ImportRequestJson;
  private readonly kind: TitleKind;

  constructor(context: Context, options: ImportRequestJson, kind: TitleKind) {
    this.context = context;
    this.options = options;
    this.kind = kind;
  }

  /** People whom the file calls by their trade name, or writes otherwise beside their code. */
  private called(name: string, code: string): PersonJson[] {
    const people = this.context.records(PersonSchema);
    const role = this.kind === "pag" ? "vendor" : "customer";
    const begins = (text = "") => plainName(text.trim().split(/\s+/)[0]!);
    const coded = code
      ? people
          .list({ match: { codigo: [code, ...withZeros(code)] } })
          .filter((one) => hasRole(one, role) && [one.name, one.name2].some((own) => begins(own) === begins(name)))
      : [];
    return coded.length ? coded : people.list({ match: { name2: name } });
  }

  /** Finds the person by document, else by name unless document or code differ; creates him if he is missing. */
  person({ pessoaId, pessoaNome = "", pessoaCpfCnpj = "", pessoaCodigo = "" }: ImportedTitle): PersonJson | undefined {
    const people = this.context.records(PersonSchema);
    const known =
      (pessoaId && people.find(pessoaId)) || (pessoaCpfCnpj && people.first({ match: { cpfCnpj: pessoaCpfCnpj } }));
    if (known) return known;
    const name = pessoaNome.trim();
    const fits = ({ cpfCnpj, codigo }: PersonJson) =>
      !(pessoaCpfCnpj && cpfCnpj) && (!pessoaCodigo || !codigo || withoutZeros(codigo) === withoutZeros(pessoaCodigo));
    const namesakes = people.list({ match: { name } }).filter(fits);
    const coded = namesakes.filter(({ codigo }) => pessoaCodigo && codigo);
    const own = coded.length ? coded : namesakes;
    const [found, other] = own.length || !name ? own : this.called(name, pessoaCodigo).filter(fits);
    if (other)
      throw invalid(`Há mais de uma pessoa com o nome "${name}": informe o CPF/CNPJ ou o código dela`, "pessoaNome");
    if (!this.options.importPerson) return found;
    const marks = { cpfCnpj: found?.cpfCnpj || pessoaCpfCnpj, codigo: found?.codigo || pessoaCodigo };
    if (!found)
      return people.create({ name, ...marks, tags: joinTags([this.kind === "pag" ? "vendor" : "customer"], []) });
    // Complete his document and code, so that he can be told apart from others of the same name.
    const isMarked = (found.cpfCnpj ?? "") === marks.cpfCnpj && (found.codigo ?? "") === marks.codigo;
    return isMarked ? found : people.update(found.id!, { ...found, ...marks });
  }

  plan(nome: string): { id?: string } | undefined {
    const called = chart(this.context).list({ match: { nome } });
    return (
      called.find(({ id }) => !groupsOthers(this.context, id)) ??
      called[0] ??
      (this.options.importChartOfAccounts
        ? makeAccount(this.context, { nome, tipo: this.kind === "pag" ? "D" : "R" })
        : undefined)
    );
  }

  centre(nome: string): { id?: string } | undefined {
    const centres = this.context.records(CentroCustoSchema);
    return centres.first({ match: { nome } }) ?? (this.options.importCostCenter ? centres.create({ nome }) : undefined);
  }
}

/** Whether both documents are known and differ, which tells apart people of the same name. */
const isOtherDocument = (one = "", other = "") => Boolean(one && other) && onlyCpfCnpj(one) !== onlyCpfCnpj(other);

/** Existing titles of the same person and document number that the line may mean. */
function candidates(
  context: Context,
  { tipo, pessoaId, pessoaNome, pessoaCpfCnpj, numDocumento, parcela }: ContasJson,
  conditions: FilterConditionJson[] = [],
): ContasJson[] {
  const match = {
    tipo,
    pessoaId,
    ...(!pessoaId && { pessoaNome }),
    ...(numDocumento && { numDocumento }),
    situacao: ["PENDENTE", "QUITADO"],
  };
  return titles(context)
    .list({ match, conditions })
    .filter((other) => !parcela || !other.parcela || other.parcela === parcela)
    .filter((other) => pessoaId || !isOtherDocument(pessoaCpfCnpj, other.pessoaCpfCnpj));
}

/**
 * Finds the existing title of a line by person, document and instalment, or by due date if no instalment is given. Without a document it is found
 * by person, due date and amount (the whole amount, or what was left of it).
 */
function findKnown(context: Context, title: ContasJson, whole = 0): ContasJson | undefined {
  const { numDocumento, parcela, vencimento = "" } = title;
  const day = dayOf(vencimento);
  const isDue = (other: ContasJson) => dayOf(other.vencimento!) === day;
  if (numDocumento) {
    const named = candidates(context, title);
    return (
      named.find((other) => (parcela && other.parcela) || isDue(other)) ??
      named.find(({ id }) =>
        titles(context)
          .versions(id!)
          .some(({ data }) => isDue(data as ContasJson)),
      )
    );
  }
  return findUnnamed(context, title, whole);
}

function findUnnamed(context: Context, title: ContasJson, whole: number, isMeant = (_: ContasJson) => true) {
  const { parcelas = 1, vencimento = "", valor } = title;
  const sameDay = candidates(context, { ...title, numDocumento: "" }, [
    { fieldName: "vencimento", fieldType: "DATE", value: dayOf(vencimento) },
  ]).filter(isMeant);
  // In instalments, the first one stands on the day.
  const [first] = split(toCents(valor), Math.max(1, parcelas), "first");
  return [whole, valor, fromCents(first!)]
    .map((amount) => sameDay.find((other) => toCents(other.valor) === toCents(amount)))
    .find(Boolean);
}

/**
 * Finds the existing title of a line, also that of a supplier's note, or one whose document had lost its zeros. One that an earlier file has
 * brought without its document gets it now, so that a corrected file brings no debt twice.
 */
function knownTitle(
  context: Context,
  title: ContasJson,
  isListed: (title: ContasJson) => boolean,
  whole = 0,
): ContasJson | undefined {
  const { numDocumento, parcela } = title;
  const found = findKnown(context, title, whole);
  if (found || !numDocumento) return found;
  const other = findUnnamed(context, title, whole, (one) =>
    one.origem === "NFE_ENTRADA"
      ? noteNumber(one.numDocumento) === noteNumber(numDocumento)
      : Boolean(one.importadaEm) && ["", withoutZeros(numDocumento)].includes(withoutZeros(one.numDocumento)),
  );
  if (!other) {
    const same = debtsOfBroughtSale(context, title).filter(({ valor }) => toCents(valor) === toCents(title.valor));
    // Equal instalments were due on other days there: each line means another one.
    return (
      same.find(({ vencimento }) => dayOf(vencimento!) === dayOf(title.vencimento!)) ??
      same.find((one) => !isListed(one)) ??
      same[0]
    );
  }
  if (other.numDocumento) return other;
  return titles(context).update(other.id!, { ...other, numDocumento, parcela: other.parcela || parcela });
}

/** The debts that the customer's sale of this number, brought from the other system as well, has made here. */
function debtsOfBroughtSale(context: Context, { tipo, numDocumento, pessoaId }: ContasJson): ContasJson[] {
  const numero = noteNumber(numDocumento);
  if (tipo !== "rec" || !numero) return [];
  return orders(context)
    .list({ match: { numero, "pessoa.id": pessoaId } })
    .filter(({ importado }) => importado)
    .flatMap((order) => debtsOfSale(context, order))
    .filter(({ situacao }) => situacao !== "CANCELADO");
}

/** The title that an earlier file has brought, and that was paid or cancelled in the other system since. */
const stillOpen = (context: Context, { tipo, pessoaNome, numDocumento, parcela, vencimento }: ContasJson) =>
  titles(context)
    .list({
      match: { tipo, pessoaNome, situacao: "PENDENTE", ...(numDocumento && { numDocumento }) },
      conditions: [broughtDebt],
    })
    .find((other) => dayOf(other.vencimento!) === dayOf(vencimento!) && (!parcela || other.parcela === parcela));

/**
 * Finds what an earlier file has brought by a line as it is now, whatever was agreed with the customer since: the other program goes on listing a
 * debt that was paid here on a later day, paid for less, or let off.
 */
function broughtBefore(context: Context, importadaEm: string): (title: ContasJson) => ContasJson | undefined {
  const markOf = ({ numDocumento = "", parcela = "", vencimento, valor }: ContasJson) =>
    [numDocumento, parcela, vencimento && dayOf(vencimento), toCents(valor)].join(" ");
  const known = new Map<string, Map<string, string>>();
  const marksOf = ({ tipo, pessoaId = "" }: ContasJson) => {
    const earlier = titles(context)
      .list({ match: { tipo, pessoaId }, conditions: [broughtDebt] })
      .filter((title) => title.importadaEm !== importadaEm);
    const marks = earlier.flatMap(({ id = "" }) =>
      titles(context)
        .versions(id)
        .map(({ data }) => [markOf(data as ContasJson), id] as const),
    );
    known.set(pessoaId, new Map(marks));
    return known.get(pessoaId)!;
  };
  return (title) => {
    const id = (known.get(title.pessoaId!) ?? marksOf(title)).get(markOf(title));
    return id ? titles(context).find(id) : undefined;
  };
}

/** Debts that repeat themselves are due at least so many days apart. */
const WEEK = 7;

/**
 * Finds what a line without a document has corrected: the open debt of the same person from an earlier edition of the file, due on the same day or of
 * the same amount. The file is a new edition if it lists other debts of that one again, and it no longer lists this debt, though it begins early
 * enough: next month's list of equal fees leaves out last month's.
 */
function editions(context: Context, lines: readonly { record: ImportedTitle }[]) {
  const markOf = (name = "", { vencimento, valor }: ContasJson) =>
    `${plainName(name)} ${vencimento && dayOf(vencimento)} ${toCents(valor)}`;
  const listed = new Set(
    lines.map(({ record }) => markOf(record.pessoaNome, { ...record, valor: openAmount(record) ?? record.valor })),
  );
  const days = lines.flatMap(({ record: { vencimento } }) => (vencimento ? dayOf(vencimento) : []));
  const [first = ""] = days.toSorted();
  const isListedAgain = new Map<string, boolean>();
  const isEarlierEdition = (importadaEm: string) => {
    const known =
      isListedAgain.get(importadaEm) ??
      titles(context)
        .list({ match: { importadaEm } })
        .some((title) => listed.has(markOf(title.pessoaNome, title)));
    isListedAgain.set(importadaEm, known);
    return known;
  };
  return (title: ContasJson, { pessoaNome }: ContasJson): ContasJson | undefined => {
    const daysOff = ({ vencimento }: ContasJson) =>
      Math.abs(Date.parse(vencimento!) - Date.parse(title.vencimento!)) / 86_400_000;
    return candidates(context, title, [broughtDebt])
      .filter(({ situacao, numDocumento }) => situacao === "PENDENTE" && !numDocumento)
      .filter((other) => daysOff(other) < 1 || toCents(other.valor) === toCents(title.valor))
      .filter((other) => daysOff(other) < WEEK || dayOf(other.vencimento!) >= first)
      .toSorted((a, b) => daysOff(a) - daysOff(b))
      .find((other) => !listed.has(markOf(pessoaNome, other)) && isEarlierEdition(other.importadaEm!));
  };
}

/** Why a line was refused, with the heading under which the report lists it. */
type Lack = [category: string, text: string];

/** Fills in the chart account and cost center that the line names. */
function bringAccounts(names: Names, title: ContasJson): Lack | undefined {
  const { planoContaNome, centroCustoNome } = title;
  if (planoContaNome && !title.planoContaId) {
    const plan = names.plan(planoContaNome);
    if (!plan) return ["Plano de contas não encontrado", `"${planoContaNome}" não está no plano de contas`];
    title.planoContaId = plan.id;
  }
  if (centroCustoNome && !title.centroCustoId) {
    const centre = names.centre(centroCustoNome);
    if (!centre) return ["Centro de custo não encontrado", `"${centroCustoNome}" não está nos centros de custo`];
    title.centroCustoId = centre.id;
  }
  return undefined;
}

/** Updates an existing title from the file. `title` is the line with the ids of the records it names. */
function bringUpToDate(
  context: Context,
  known: ContasJson,
  title: ContasJson,
  { divida, createdAt: issued, ...brought }: ImportedTitle,
): "unchanged" | "updated" {
  // Keep the amount if the file only has the remaining debt: after payments here, or less what is let off for early payment.
  const isLetOff = Boolean(known.descontoDiaPercentual || known.descontoDiaValor);
  const isKept =
    divida !== undefined &&
    (known.pagamentos?.some(isBooked) || (isLetOff && toCents(known.valor) === toCents(brought.valor)));
  const next: ContasJson = {
    ...known,
    ...title,
    descricao: brought.descricao ? title.descricao : known.descricao,
    valor: isKept ? known.valor : title.valor,
  };
  const isSame = Object.entries(next).every(([member, value]) =>
    isDeepStrictEqual(value || undefined, known[member as keyof ContasJson] || undefined),
  );
  const isDated = Boolean(issued && known.importadaEm && dayOf(issued) !== dayOf(known.createdAt!));
  if (!isSame) updateTitle(context, known, next);
  if (isDated) dateBack(context, known.id!, issued!);
  return isSame && !isDated ? "unchanged" : "updated";
}

rule(ContasService.method.import, async (request, context) => {
  const { fileContent = "", contas = [], tipo = "", updateIfExists, validateOnly, importAccount, deAntes } = request;
  const kind = kindOf(tipo);
  demandTitleRight(context, kind, "importacao");
  if (updateIfExists) demandTitleRight(context, kind, "altera");
  const given = contas.map((conta, index) => {
    const record = keepReadOnly(ContasSchema, conta as JsonObject, undefined) as ImportedTitle;
    const written = record.pessoaCpfCnpj ?? "";
    const pessoaCpfCnpj = written && readDocument(written);
    return {
      line: index + 1,
      record: { ...record, pessoaCpfCnpj: pessoaCpfCnpj ?? "" },
      problems: pessoaCpfCnpj === undefined ? [`o CPF/CNPJ "${written}" não é válido`] : [],
    };
  });
  const read = fileContent ? readTable<ImportedTitle>(fileContent, titleImportColumns, "fileContent") : [];
  checkTwins(read);
  const lines = [...given, ...read];
  if (!lines.length) throw invalid("O arquivo não tem linhas para importar.", "fileContent");
  const names = new Names(context, request, kind);
  const categories = new Map<number, string>();
  const dueOf = ({ numDocumento, vencimento }: ContasJson) => `${numDocumento} ${vencimento && dayOf(vencimento)}`;
  const dues = new Set(lines.map(({ record }) => dueOf(record)));
  const isListed = (title: ContasJson) => dues.has(dueOf(title));
  const correctedBy = editions(context, lines);
  const importadaEm = new Date().toISOString();
  const earlier = broughtBefore(context, importadaEm);
  const usualDay = deAntes ? addDays(`${today().slice(0, 7)}-01`, -1) : today();
  // Nothing is due before it is owed.
  const dayOfIssue = ({ createdAt, vencimento }: ContasJson): string | undefined => {
    if (createdAt) return createdAt;
    const [day] = [usualDay, dayOf(vencimento!)].toSorted();
    return day === today() ? undefined : startOf(day!);
  };

  const take = (record: ImportedTitle, problems: string[], line: number) => {
    const divida = openAmount(record);
    const {
      id: _id,
      pessoaCodigo,
      createdAt: issued,
      divida: _1,
      situacao: _2,
      totalPago: _3,
      dataHoraQuitacao: _4,
      ...brought
    } = record;
    const missing = (...[category, text]: Lack) => {
      categories.set(line, category);
      problems.push(text);
      return undefined;
    };
    if (problems.length) return undefined;
    if (issued && issued > importadaEm) return missing("Dados inválidos", "a emissão está no futuro");
    if (divida === 0) {
      const open = stillOpen(context, { ...brought, tipo: kind });
      const text = open ? `, mas aqui a conta ${open.numero} ainda está em aberto: quite ou cancele-a` : "";
      return missing("Contas quitadas", `não há saldo: a conta já foi paga ou cancelada${text}`);
    }
    // Leave out interest that another program has added: the title's own terms add it again.
    const valor = Math.min(brought.valor ?? divida ?? 0, divida ?? Infinity);
    // Look for the title before the person: acquirers of card sales, for example, need not be registered.
    if (findKnown(context, { ...brought, valor, tipo: kind }, brought.valor)) return "unchanged" as const;
    const person = names.person({ ...brought, pessoaCodigo });
    if (!person) return missing("Pessoa não encontrada", `"${brought.pessoaNome}" não está no cadastro de pessoas`);
    const title: ContasJson = {
      ...brought,
      descricao: describe(
        brought.descricao || (brought.numDocumento ? `Documento ${brought.numDocumento}` : "Conta importada"),
      ),
      valor,
      tipo: kind,
      pessoaId: person.id,
      pessoaNome: person.name,
      pessoaCpfCnpj: person.cpfCnpj,
    };
    const lack = bringAccounts(names, title);
    if (lack) return missing(...lack);
    if (!importAccount) return "unchanged" as const;
    const before = earlier(title);
    const isOver = before && before.situacao !== "PENDENTE";
    if (isOver && before.situacao !== "CANCELADO") return "unchanged" as const;
    const same = knownTitle(context, title, isListed, brought.valor) ?? (isOver ? undefined : before);
    if (same && !updateIfExists) return "unchanged" as const;
    // A title of this document that is not in the file: either its due date has changed, or the line is another instalment.
    const moved =
      same || !title.numDocumento
        ? undefined
        : candidates(context, title).find((other) => other.situacao === "PENDENTE" && !isListed(other));
    if (moved && !updateIfExists) {
      const text = `o documento ${moved.numDocumento} já está aqui com vencimento em ${dayText(dayOf(moved.vencimento!))}`;
      return missing(
        "Contas com outro vencimento",
        `${text}: marque "Atualizar as que já existem", ou dê à nova conta o número da parcela`,
      );
    }
    const corrected = same || title.numDocumento ? undefined : correctedBy(title, record);
    if (corrected && !updateIfExists) {
      const text = `${titleLabel(corrected)} veio de um arquivo anterior e não está neste`;
      return missing(
        "Contas corrigidas",
        `${text}: se é a mesma, marque "Atualizar as que já existem"; se são duas, dê à nova um número de documento`,
      );
    }
    const known = same ?? moved ?? corrected;
    if (known) return bringUpToDate(context, known, title, { ...record, divida });
    // Whoever has cancelled all of an earlier file brings it anew.
    const others = { importadaEm: before?.importadaEm, situacao: ["PENDENTE", "QUITADO"] };
    if (before && titles(context).exists({ match: others }))
      return missing(
        "Contas canceladas aqui",
        `${titleLabel(before)} foi cancelada aqui: se ela ainda é devida, exclua a cancelada e importe de novo`,
      );
    const contract = kind === "rec" ? billedByContract(context, title) : undefined;
    if (contract)
      return missing("Cobradas por contrato", `o ${documentLabel(contract)} já cobra este valor neste vencimento`);
    // Files of sales have one amount where the list has its instalments.
    const whole = debtsOfBroughtSale(context, title).find((debt) => toCents(debt.valor) > toCents(valor));
    if (whole) return missing("Cobradas com a venda", `esta parcela já está na conta da venda: ${titleLabel(whole)}`);
    const made = createTitles(context, { ...title, importadaEm });
    const arisen = dayOfIssue(record);
    if (arisen) for (const { id } of made) dateBack(context, id!, arisen);
    return "created" as const;
  };

  const { created, updated, refused } = await takeManyLines(context, lines, wholly(context, take), { validateOnly });
  const errosByCategory: Record<string, ImportErrorGroupJson> = {};
  for (const { line, record, message } of refused) {
    const group = (errosByCategory[categories.get(line) ?? "Dados inválidos"] ??= { errors: [] });
    const account = `Linha ${line}${record.descricao ? ` (${record.descricao})` : ""}`;
    group.errors!.push({
      account,
      reason: message,
      details: [record.pessoaNome, record.numDocumento].filter((detail) => detail !== undefined),
    });
  }
  return { total: lines.length, success: created + updated, updated, failed: refused.length, errosByCategory };
});

// --- Export. It runs as a background job, since there may be 100,000 titles

const formats: Record<string, ExportFormatJson> = {
  csv: "EXPORT_FORMAT_CSV",
  xlsx: "EXPORT_FORMAT_XLSX",
  json: "EXPORT_FORMAT_JSON",
};
const metadata: TableColumn<ContasJson>[] = [
  { key: "id", caption: "Id", read: ({ id }) => id },
  { key: "userName", caption: "Criada por", read: ({ userName }) => userName },
  { key: "createdAt", caption: "Criada em", read: ({ createdAt }) => formatDatetime(createdAt, "DD/MM/YYYY HH:mm") },
  { key: "updatedAt", caption: "Alterada em", read: ({ updatedAt }) => formatDatetime(updatedAt, "DD/MM/YYYY HH:mm") },
];

interface Job {
  orgId: string;
  userId: string;
  file?: Content;
  /** The progress events so far, and the open HTTP responses that follow them. */
  events: [name: string, data: JsonObject][];
  followers: Set<(name: string, data: JsonObject) => void>;
}
const isLast = (event: string): boolean => event === "done" || event === "failed";
const jobs = whileRunning(new Map<string, Job>());
const KEPT_JOBS = 20;
const AT_ONCE = 1000;

async function runExport(
  context: Context,
  id: string,
  kind: TitleKind,
  format: ExportFormatJson,
  withMetadata: boolean,
  filter: FilterJson,
): Promise<void> {
  const tell = (event: string, data: JsonObject) => {
    const told = { job_id: id, ...data };
    publish(channelAddress("job-export", { org: context.orgId }), event, told);
    const job = jobs.get(id);
    job?.events.push([event, told]);
    for (const follower of job?.followers ?? []) follower(event, told);
  };
  try {
    const { conditions = [], ...rest } = titleFilter(context, {
      tipo: kind,
      filter: { ...filter, limit: 0, page: 0, skip: 0 },
    });
    const total = titles(context).count({ ...rest, conditions });
    const records: ContasJson[] = [];
    let last = 0;
    // Read page by page in the order of the numbers, so that other requests are answered in between.
    for (;;) {
      const next = [...conditions, { fieldName: "numero", operator: "GT", value: String(last) } as const];
      const page = titles(context).list({
        ...rest,
        conditions: next,
        orderBy: [{ fieldName: "numero" }],
        limit: AT_ONCE,
      });
      records.push(...page.map((title) => settled(title)));
      if (page.length < AT_ONCE) break;
      last = page.at(-1)!.numero!;
      tell("progress", { done: records.length, total });
      await new Promise((resolve) => setImmediate(resolve));
    }
    const columns = withMetadata ? [...titleColumns, ...metadata] : titleColumns;
    const {
      fileName = "contas",
      contentType = "",
      fileContent = "",
    } = exportTable(format, { name: titleKinds[kind].plural.replaceAll(" ", "-"), columns, records });
    jobs.set(id, {
      ...jobs.get(id)!,
      file: new Content(Buffer.from(fileContent, "base64"), contentType, fileName, true),
    });
    tell("done", { total: records.length, file_name: fileName, url: `/contas/export/${id}` });
  } catch (error) {
    console.error(error);
    tell("failed", { message: "A exportação parou por uma falha. Tente de novo." });
    jobs.delete(id);
  }
}

rule(ContasService.method.export, ({ format = "", type = "", includeMetadata = false, filter = {} }, context) => {
  const kind = kindOf(type);
  demandTitleRight(context, kind, "exportacao");
  const wanted = formats[format.toLowerCase() || "csv"];
  if (!wanted) throw invalid("Escolha CSV, XLSX ou JSON.", "format");
  // Refuse an invalid filter at once, and not later in the job.
  titles(context).count(titleFilter(context, { tipo: kind, filter }));
  const id = newId();
  jobs.set(id, { orgId: context.orgId, userId: context.user.id!, events: [], followers: new Set() });
  for (const old of [...jobs.keys()].slice(0, -KEPT_JOBS)) jobs.delete(old);
  setImmediate(() => void runExport(context, id, kind, wanted, includeMetadata, filter));
  return { status: "RUNNING", sseUrl: `/api/contas/export/events/${id}` };
});

/** The export job, if it belongs to the current user. */
function ownJob({ orgId, user }: Context, id: unknown): Job {
  const found = jobs.get(String(id));
  if (!found || found.orgId !== orgId || found.userId !== user.id)
    throw notFound("Esta exportação não existe mais. Exporte de novo.");
  return found;
}

path("GET", "/contas/export/{job}", ({ job }, context) => ownJob(context, job).file ?? { status: "RUNNING" });

path("GET", "/contas/export/events/{job}", ({ job }, context) => {
  const { events, followers } = ownJob(context, job);
  return new EventStream((send, end) => {
    const follower = (name: string, data: JsonObject) => {
      send(name, data);
      if (isLast(name)) end();
    };
    for (const [name, data] of events) follower(name, data);
    followers.add(follower);
    return () => followers.delete(follower);
  });
});
