/** SPED Fiscal: one file for each record. It can be made again at any time, and is sent to the accountant. */
import { isDeepStrictEqual } from "node:util";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { SpedFiscalSchema, SpedFiscalService, type SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import { addMonths } from "../../../src/core/money/dueDates.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { formatDocument, isEmail, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import { tellSentOutside } from "../../core/takenAlong.ts";
import { removeFile, readContent, signedAddress, storeFile } from "../files/shared/contents.ts";
import { wasSimples } from "../nfe/shared/pastRegime.ts";
import { accountantOf, follows, plainEmail } from "../partner/shared/followed.ts";
import { tellBooks } from "./shared/changedBooks.ts";
import { writeBooks, type Credits } from "./spedBooks.ts";

const { method } = SpedFiscalService;

/**
 * Guards the month for create, update and gera alike, and hands the same record back so that a
 * call can wrap it. A missing record or month counts as empty text and is refused, as are 2026-13
 * and 2026-1. The month arithmetic further down appends a day to this text and depends on that
 * form.
 */
function checked(record: SpedFiscalJson = {}): SpedFiscalJson {
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(record.competencia ?? ""))
    throw invalid("Escolha o mês do arquivo.", "competencia");
  return record;
}

rule(method.create, (request, _context, generic) => generic({ ...request, spedFiscal: checked(request.spedFiscal) }));

rule(method.update, (request, context, generic) => {
  // Read before generic saves the request, because the comparison below needs the values from
  // before the change.
  const stored = context.records(SpedFiscalSchema).get(request.id!);
  const answer = generic(request);
  const saved = checked(answer.spedFiscal);
  // A missing member and an empty one count as equal, so a request that merely turns one into the
  // other keeps the file. Changes to members outside these three keep it too.
  const isSame = (["competencia", "finalidade", "perfil"] as const).every(
    (member) => (saved[member] ?? "") === (stored[member] ?? ""),
  );
  if (isSame || !saved.arquivoFilePath) return answer;
  // Delete the generated file, which is for another month or issuer.
  return context.transaction(() => {
    removeFile(context, saved.arquivoFilePath!, true);
    // Path, name, time and warnings have to go together. creditBefore and lostCredit take a record
    // with geradoEm for a generated month, so leaving the time in place would offer the credit of
    // the old month under the new one.
    return {
      spedFiscal: context
        .records(SpedFiscalSchema)
        .update(saved.id!, { ...saved, arquivoFilePath: "", arquivoNome: "", geradoEm: undefined, avisos: [] }),
    };
  });
});

/**
 * Goes through the first day, which exists in each month, and cuts the day off again: "2026-12"
 * becomes "2026-12-01", then "2027-01-01", then "2027-01". With -1 it gives the month before.
 */
const monthAfter = (competencia: string, months = 1) => addMonths(`${competencia}-01`, months).slice(0, 7);

/** The credits that are left from the previous month. */
const creditBefore = (context: Context, competencia: string): Credits => {
  const before = monthAfter(competencia, -1);
  // Several records may hold the same month. The one generated last counts, and one that was not
  // generated is passed over.
  const query = {
    match: { competencia: before },
    conditions: [{ fieldName: "geradoEm", operator: "NOT_NULL" as const }],
    orderBy: [{ fieldName: "geradoEm", direction: "DESC" as const }],
  };
  const { saldoCredor, saldoCredorIpi, saldosEstados } = context.records(SpedFiscalSchema).first(query) ?? {};
  // Without such a record the credits are zero and no state has one, so the file starts from
  // nothing. Whether the user must hear of that is left to lostCredit.
  return { icms: Number(saldoCredor ?? 0), ipi: Number(saldoCredorIpi ?? 0), states: saldosEstados ?? {} };
};

/** Whether the company has sold with notes of this system in a month of the normal regime. */
const issuedIn = (context: Context, competencia: string): boolean =>
  !wasSimples(context, competencia) &&
  context.records(NfeSchema).exists({
    match: { tipo: ["nfe", "nfce"], situacao: "AUTORIZADA" },
    conditions: [
      { fieldName: "dataHoraEmissao", fieldType: "DATE_TIME", operator: "GTE", value: `${competencia}-01` },
      { fieldName: "dataHoraEmissao", fieldType: "DATE_TIME", operator: "LT", value: `${monthAfter(competencia)}-01` },
    ],
  });

/** A credit passes from month to month: one without a file keeps it from all that follow. */
function lostCredit(context: Context, competencia: string): string[] {
  const before = monthAfter(competencia, -1);
  // Finds the latest generated month up to the one before, and within that month the newest
  // record, which is the one creditBefore picks as well.
  const [last] = context.records(SpedFiscalSchema).list({
    conditions: [
      { fieldName: "geradoEm", operator: "NOT_NULL" },
      { fieldName: "competencia", operator: "LTE", value: before },
    ],
    orderBy: [
      { fieldName: "competencia", direction: "DESC" },
      { fieldName: "geradoEm", direction: "DESC" },
    ],
    limit: 1,
  });
  if (last?.competencia === before) return [];
  // With 2026-08 as the last file, holding 1113.18, a file for 2026-10 finds none for 2026-09. The
  // ICMS, IPI and state credits are added into one amount for the message, which names 09/2026 as
  // missing.
  const credit = sum([last?.saldoCredor, last?.saldoCredorIpi, ...Object.values(last?.saldosEstados ?? {})]);
  if (credit)
    return [
      `O saldo credor de ${formataDinheiro(credit)} de ${dayText(last!.competencia!)} não está neste arquivo, porque falta o de ${dayText(monthAfter(last!.competencia!))}. Gere os meses que faltam, em ordem, e depois este.`,
    ];
  // Reached when the last file leaves no credit or when there is none at all. Sales in the month
  // before mean that its own file might still have ended with a credit.
  if (issuedIn(context, before))
    return [
      `Falta o arquivo de ${dayText(before)}: se ele terminar com saldo credor, este cobra ICMS a mais. Gere os meses que faltam, em ordem, e depois este.`,
    ];
  return last
    ? []
    : [
        `Este é o primeiro arquivo feito aqui: se ${dayText(before)} terminou com saldo credor em outro sistema, informe-o no programa validador.`,
      ];
}

rule(method.gera, ({ id = "" }, context) => {
  const records = context.records(SpedFiscalSchema);
  const record = checked(records.get(id));
  const { competencia = "", arquivoFilePath: old } = record;
  const { text, lines, notes, credit, ...books } = writeBooks(context, record, creditBefore(context, competencia));
  const avisos = [...lostCredit(context, competencia), ...books.avisos];
  // Accountants keep those of several companies together.
  const cnpj = onlyCpfCnpj(context.orgs.get(context.orgId).cpfCnpj);
  // The filter drops an empty CNPJ, so that the name does not get two hyphens in a row.
  const arquivoNome = `${["sped-fiscal", cnpj, competencia].filter(Boolean).join("-")}.txt`;
  const file = storeFile(context, {
    fileName: arquivoNome,
    contentType: "text/plain",
    pathTable: "sped-fiscal",
    ownerId: id,
    ownerResource: "sped-fiscal",
    restricted: true,
    base64Content: Buffer.from(text, "latin1").toString("base64"),
  });
  // Asked for the following month, creditBefore finds what this month handed on when it was last
  // generated. It has to run before the update, which would make it return the new credit and hide
  // the difference.
  const before = creditBefore(context, monthAfter(competencia));
  const spedFiscal = context.transaction(() => {
    if (old) removeFile(context, old, true);
    // ICMS, IPI and states are compared by value. If the credit of November falls from 18 to 0,
    // the books of December are told, because their opening credit has changed.
    if (!isDeepStrictEqual(before, credit))
      tellBooks(context, monthAfter(competencia), `O saldo credor de ${dayText(competencia)} mudou`);
    // The warnings are replaced and not added to, so a notice that the books have changed
    // disappears once the month is generated again.
    return records.update(id, {
      ...record,
      arquivoNome,
      avisos,
      arquivoFilePath: file.path,
      geradoEm: new Date().toISOString(),
      quantidadeNotas: notes,
      quantidadeLinhas: lines,
      saldoCredor: credit.icms,
      saldoCredorIpi: credit.ipi,
      saldosEstados: credit.states,
      // Mark the new file as not yet sent: the accountant has the former one.
      enviadoContadorEm: undefined,
      enviadoPara: "",
      enviadoEm: undefined,
    });
  });
  return { spedFiscal, avisos };
});

rule(method.delete, (request, context, generic) => {
  const { arquivoFilePath } = context.records(SpedFiscalSchema).get(request.id!);
  return context.transaction(() => {
    // A soft delete leaves the file in place, so the path on the record still leads to it.
    if (arquivoFilePath && request.hard) removeFile(context, arquivoFilePath, true);
    return generic(request);
  });
});

rule(method.enviarEmail, ({ id = "", email = "", nomeDestinatario }, context) => {
  const records = context.records(SpedFiscalSchema);
  const record = records.get(id);
  if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
  if (!record.arquivoFilePath) throw invalid("Gere o arquivo antes de enviá-lo.");
  // The address is parsed just to get its token, which readContent takes. The localhost base lets
  // a relative address parse, and nothing is requested from it.
  const token =
    new URL(signedAddress(context, record.arquivoFilePath), "http://localhost").searchParams.get("token") ?? "";
  const { bytes, type, name } = readContent(context.store, record.arquivoFilePath, token);
  const org = context.orgs.get(context.orgId);
  const month = dayText(record.competencia!);
  tellSentOutside(context, `SPED Fiscal de ${month}`, email, "enviou");
  sendMail(context, {
    to: email,
    subject: `SPED Fiscal de ${month}, ${org.name}`,
    text: `${nomeDestinatario ? `${greeting(nomeDestinatario)}!\n\n` : ""}Segue o arquivo do SPED Fiscal de ${month} de ${org.name}, CNPJ ${formatDocument(org.cpfCnpj ?? "")}.`,
    files: [{ name, contentType: type, content: bytes }],
  });
  const { email: named, acompanhamento } = accountantOf(context, context.orgId);
  // Either of the two addresses that accountantOf gives may match. A missing one is skipped and
  // cannot pass for the accountant.
  const isAccountant = [named, acompanhamento?.email].some((one) => one && plainEmail(one) === plainEmail(email));
  const enviadoEm = new Date().toISOString();
  // A mail to somebody else leaves enviadoContadorEm as the record had it, while enviadoEm and
  // enviadoPara tell of the latest sending to anyone.
  return {
    spedFiscal: records.update(id, {
      ...record,
      ...(isAccountant && { enviadoContadorEm: enviadoEm }),
      enviadoEm,
      enviadoPara: email,
    }),
  };
});

// Repeated ids are looked up once, and a company that the caller does not follow is dropped
// without an error. An empty competencias means all months, not none.
rule(method.listSituacaoCarteira, ({ orgIds = [], competencias = [] }, context) => ({
  itens: [...new Set(orgIds)]
    .filter((orgId) => follows(context, orgId))
    .flatMap((orgId) =>
      context
        .records(SpedFiscalSchema, orgId)
        .list(competencias.length ? { match: { competencia: competencias } } : {})
        .map((record) => {
          const { id, competencia, arquivoFilePath, geradoEm, enviadoContadorEm } = record;
          return { orgId, id, competencia, arquivoFilePath, geradoEm, enviadoContadorEm };
        }),
    ),
}));
