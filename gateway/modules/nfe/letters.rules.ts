/** Correction letters: edited, sent to the authority once, printed and mailed. */
import { CceSchema, CceService, type CceJson } from "#schema/cce/cce_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { nomeArquivoPorChave } from "../../../src/modules/reports/shared/fileNames.ts";
import type { Context } from "../../core/context.ts";
import { defineDispatch } from "../../core/dispatch.ts";
import { invalid, rejected } from "../../core/errors.ts";
import { notifyKeeper } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { demandNotMailed } from "../messages/shared/sentBefore.ts";
import { findReport } from "../reports/shared/store.ts";
import { mailReport, makeReportFile, reportAnswer } from "../reports/shared/files.ts";
import { proofSigner, signerOf } from "../settings/shared/installedCertificate.ts";
import { tellXmls } from "../tax/shared/changedBooks.ts";
import { EVENT, sefaz, type AuthorityRequest, type Verdict } from "./shared/authority.ts";
import { rejection } from "./shared/anyDocument.ts";
import { beforeCancellingNote, demandNoCancellation } from "./shared/cancellation.ts";
import { answered } from "./shared/emission.ts";
import { danfeData } from "./danfe.ts";
import { correctionXml, TERMS } from "./eventXml.ts";
import { issuerOf } from "./shared/issuer.ts";
import { keepNote, labelOf, noteEvent, notes } from "./shared/notes.ts";
import { keepXml } from "./shared/xmlFiles.ts";

const PRINT = "cce_impressao";
/** Limit of correction letters for one note. */
const MOST = 20;

const letters = (context: Context) => context.records(CceSchema);

function noteOfKey(context: Context, chave = "") {
  const key = cleanKey(chave);
  const note = key ? notes(context).first({ match: { tipo: "nfe", chave: key } }) : undefined;
  if (!note) throw invalid("Informe a chave de uma NF-e emitida pela empresa.", "cce.chave");
  if (note.situacao !== "AUTORIZADA")
    throw invalid(`A ${labelOf(note)} está ${note.situacao}. Só uma nota AUTORIZADA pode ser corrigida.`, "cce.chave");
  return note;
}

/** Checks the text: 15 to 1000 characters in one line. */
function checked(context: Context, letter: CceJson): CceJson {
  const correcao = (letter.correcao ?? "").trim().replace(/\s+/g, " ");
  if (correcao.length < 15) throw invalid("Escreva a correção com 15 caracteres ou mais.", "cce.correcao");
  const { chave, numero, pessoa } = noteOfKey(context, letter.chave);
  return { ...letter, chave, correcao, nfeNumero: numero, pessoaNome: pessoa?.nome };
}

/** Refuses changes while the authority's answer is missing: it may have accepted the sent text. */
function demandDraft({ situacao }: CceJson): void {
  if (situacao === "AUTORIZADA")
    throw invalid(
      "A carta já foi autorizada e não muda mais. Para corrigir de novo, inclua outra: ela substitui a anterior.",
    );
  if (situacao === "PENDENTE")
    throw invalid(
      "A SEFAZ ainda não respondeu a esta carta. Envie de novo para saber: ela não é registrada duas vezes.",
    );
}

rule(CceService.method.create, ({ cce = {} }, context) => {
  const own = keepReadOnly(CceSchema, cce as JsonObject, undefined) as CceJson;
  return { cce: letters(context).create({ ...checked(context, own), situacao: "DIGITADA" }) };
});

rule(CceService.method.update, ({ id = "", cce = {}, updateMask }, context) => {
  const stored = letters(context).get(id || cce.id || "");
  demandDraft(stored);
  return { cce: letters(context).update(stored.id!, checked(context, changed(CceSchema, stored, cce, updateMask))) };
});

rule(CceService.method.delete, (request, context, generic) => {
  demandDraft(letters(context).get(request.id ?? ""));
  return generic(request);
});

rule(CceService.method.list, ({ situacao, createdAtGte, createdAtLte, ...request }, _context, generic) => {
  const more = [
    { fieldName: "situacao", operator: "EQUALS" as const, value: situacao },
    { fieldName: "createdAt", operator: "GTE" as const, value: createdAtGte },
    { fieldName: "createdAt", operator: "LTE" as const, value: createdAtLte },
  ].filter(({ value }) => value);
  return generic({
    ...request,
    filter: { ...request.filter, conditions: [...(request.filter?.conditions ?? []), ...more] },
  });
});

// --- To the authority

/** Numbers the letter before it is sent, so that a retry asks for the same one. */
function start(context: Context, id: string): CceJson {
  const letter = letters(context).get(id);
  if (letter.situacao !== "DIGITADA") return letter;
  // Check the certificate before the authority is called.
  signerOf(context);
  const note = noteOfKey(context, letter.chave);
  demandNoCancellation(context, note);
  const { chave } = note;
  const others = letters(context)
    .list({ match: { chave } })
    .filter(({ situacao }) => situacao !== "DIGITADA");
  if (others.some(({ situacao }) => situacao === "PENDENTE"))
    throw invalid("Outra carta desta nota ainda espera a resposta da SEFAZ. Envie aquela de novo antes.");
  const sequencia = 1 + Math.max(0, ...others.map((other) => other.sequencia ?? 0));
  if (sequencia > MOST) throw invalid(`A SEFAZ aceita até ${MOST} cartas de correção por nota.`);
  return letters(context).update(id, { ...letter, sequencia, situacao: "PENDENTE" });
}

const reopened = (context: Context, letter: CceJson, more: CceJson = {}) =>
  letters(context).update(letter.id!, { ...letter, ...more, situacao: "DIGITADA", sequencia: 0 });

function authorised(context: Context, letter: CceJson, { protocol: protocolo, ...verdict }: Verdict): CceJson {
  const { chave = "", sequencia = 1, correcao = "" } = letter;
  const signer = proofSigner(context);
  if (signer)
    keepXml(
      context.store,
      context.orgId,
      "corrected",
      `${chave}-${sequencia}`,
      correctionXml(chave, sequencia, correcao, issuerOf(context).cnpj, { ...verdict, protocol: protocolo }, signer),
    );
  const note = notes(context).first({ match: { tipo: "nfe", chave } });
  if (note) {
    const text = `Carta de correção ${sequencia}: ${correcao}`;
    const event = noteEvent(context, EVENT.correct, text, { protocolo, dataHoraEvento: verdict.at });
    keepNote(context, { ...note, eventos: [...(note.eventos ?? []), event] });
    tellXmls(context, dayOf(note.dataHoraEmissao!).slice(0, 7));
  }
  return letters(context).update(letter.id!, {
    ...letter,
    situacao: "AUTORIZADA",
    protocolo,
    dataHoraEvento: verdict.at,
  });
}

const dispatch = defineDispatch<CceJson, AuthorityRequest, Verdict>({
  name: "gateway.NfeLetter",
  counterpart: () => sefaz,
  find: (context, id) => letters(context).get(id),
  isPending: ({ situacao }) => situacao === "PENDENTE",
  start,
  idempotencyKeyOf: ({ chave, sequencia }) => `${EVENT.correct} ${chave} ${sequencia}`,
  requestOf: (context, { chave = "", correcao }) => ({
    kind: "event",
    type: EVENT.correct,
    key: chave,
    reason: correcao,
    author: issuerOf(context).cnpj,
  }),
  settle(context, letter, { answer, refused }) {
    if (answer) return authorised(context, letter, answer);
    return reopened(context, letter, {
      rejeicoes: [...(letter.rejeicoes ?? []), rejection(refused.code, refused.text)],
    });
  },
  withoutAnswer: (context, letter, isUnseen) => (isUnseen ? reopened(context, letter) : letter),
  /** Whoever sent it may believe that the note is corrected. */
  tellLate(context, { id, situacao, nfeNumero, rejeicoes }, userId) {
    const { cstat, mensagem } = (situacao === "DIGITADA" && rejeicoes?.at(-1)) || {};
    if (!mensagem) return;
    const notice = {
      event: answered,
      title: `Carta de correção da NF-e ${nfeNumero} recusada pela SEFAZ`,
      body: `${cstat} ${mensagem}. Corrija o texto e envie de novo.`,
      actionUrl: `/cartas-correcao?id=${id}`,
      permission: "fiscal.cce.consulta",
    };
    notifyKeeper(context, notice, userId);
  },
});

export const { settleAll: settleLetters } = dispatch;

/** Refuses to cancel a note while a letter for it is being sent. */
beforeCancellingNote((context, { chave }) => {
  if (chave && letters(context).first({ match: { chave, situacao: "PENDENTE" } }))
    throw invalid("Uma carta de correção desta nota ainda espera a resposta da SEFAZ. Tente em alguns instantes.");
});

async function send(context: Context, id: string): Promise<CceJson> {
  const before = letters(context).get(id).rejeicoes?.length ?? 0;
  const letter = await dispatch.issue(context, id);
  if (letter.situacao === "AUTORIZADA") return letter;
  const refusal = letter.rejeicoes?.[before];
  if (refusal) throw rejected(refusal.cstat, refusal.mensagem);
  throw invalid("A SEFAZ não respondeu. Envie a carta de novo em alguns instantes: ela não é registrada duas vezes.");
}

rule(CceService.method.envia, async ({ id = "" }, context) => ({ cce: await send(context, id) }));

// --- Printing

function printed(context: Context, id = "") {
  const letter = letters(context).get(id);
  if (letter.situacao !== "AUTORIZADA") throw invalid("A carta ainda não foi autorizada pela SEFAZ.");
  const note = notes(context).first({ match: { tipo: "nfe", chave: letter.chave } }) ?? {};
  const { emitente, destinatario, numeroTexto, serieTexto } = danfeData(context, note);
  const data = {
    ...letter,
    emitente,
    destinatario,
    numeroTexto,
    serieTexto,
    condicoes: TERMS,
    protocoloTexto: `${letter.protocolo}  ${formatDatetime(letter.dataHoraEvento, "DD/MM/YYYY HH:mm")}`,
  };
  return { letter, data };
}

rule(CceService.method.imprimir, async ({ id }, context) => ({
  response: await reportAnswer(context, { modulo: PRINT, data: printed(context, id).data }),
}));

rule(CceService.method.enviaPdfEmail, async ({ id = "", email = "" }, context) => {
  const {
    letter: { chave, sequencia, nfeNumero },
    data,
  } = printed(context, id);
  const file = await makeReportFile(context, {
    report: findReport(context, { modulo: PRINT }),
    data,
    format: "REPORT_FORMAT_PDF",
    name: nomeArquivoPorChave(chave, `cce${sequencia}`),
  });
  const company = context.orgs.get(context.orgId).name;
  demandNotMailed(context, id, email);
  mailReport(context, {
    to: email,
    subject: `Carta de correção da NF-e ${nfeNumero}`,
    text: `Segue a carta de correção da NF-e ${nfeNumero}, de ${company}.`,
    file,
  });
  return { success: true };
});
