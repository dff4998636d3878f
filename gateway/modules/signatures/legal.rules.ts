/** Legal documents from draft to signature, and operations on their texts. */
import {
  LegalDocumentSchema,
  LegalDocumentService,
  LegalTemplateSchema,
  type DocumentStatusJson,
  type LegalDocumentJson,
} from "#schema/legaldocs/documents_pb.js";
import {
  LegalClauseSchema,
  LegalTextService,
  type LegalBlockJson,
  type NoteSeverityJson,
  type PartyJson,
} from "#schema/legaldocs/text_pb.js";
import { foldWords, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { demandSeen, tellsWriters } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { pick } from "../../core/pick.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { askAi } from "../ai/shared/askAi.ts";
import { cancelEnvelopesOf } from "./envelopes.ts";
import { blocksOf, linesAsPieces, piecesOf } from "./importedText.ts";
import { arrangeText, asBlocks, draftText, reviewText, suggestText, summarizeText } from "./legalAi.ts";
import { asHtml, dataOf, formats, groupsOf, linesOf, namedIn, plain, resolve, valuesFor } from "./texts.ts";

const documents = (context: Context) => context.records(LegalDocumentSchema);
const method = LegalDocumentService.method;
/**
 * Counted in characters of the string, not in bytes.
 */
const MOST_TEXT = 2_000_000;
for (const text of [LegalDocumentSchema, LegalTemplateSchema, LegalClauseSchema]) tellsWriters(text);

// --- Documents

const isDraft = ({ status = "DOCUMENT_STATUS_DRAFT" }: LegalDocumentJson) =>
  status === "DOCUMENT_STATUS_DRAFT" ||
  status === "DOCUMENT_STATUS_PENDING_APPROVAL" ||
  status === "DOCUMENT_STATUS_UNSPECIFIED";
/**
 * Names for the locked states only. A status without an entry is reported as "em outra situação".
 */
const states: Partial<Record<DocumentStatusJson, string>> = {
  DOCUMENT_STATUS_APPROVED: "aprovado",
  DOCUMENT_STATUS_SIGNED: "assinado",
  DOCUMENT_STATUS_TERMINATED: "encerrado",
  DOCUMENT_STATUS_CANCELED: "cancelado",
};
/**
 * `rest` is appended directly to the sentence, so callers bring their own punctuation or leading
 * space.
 */
const refusal = ({ number, status }: LegalDocumentJson, rest: string) =>
  new Refusal(
    409,
    "DOCUMENTO_TRAVADO",
    `O contrato nº ${number} está ${states[status!] ?? "em outra situação"}${rest}`,
  );

/** Initial state of a document: users without the permission to approve create it for approval. It can still be edited. */
const draftOf = (context: Context): DocumentStatusJson =>
  context.can("juridico.documento.aprova") ? "DOCUMENT_STATUS_DRAFT" : "DOCUMENT_STATUS_PENDING_APPROVAL";

// The generic creation runs first because the update needs its id. Number, status and creation
// time are then written over whatever the request sent. Both steps share one transaction, so no
// document is left without its number.
rule(method.create, ({ legalDocument = {} }, context, generic) =>
  context.transaction(() => {
    const { legalDocument: made = {} } = generic({ legalDocument });
    return {
      legalDocument: documents(context).update(made.id!, {
        ...made,
        number: documents(context).nextNumber("number", {}),
        status: draftOf(context),
        createdAt: new Date().toISOString(),
      }),
    };
  }),
);

/** An approved document is locked, except its title and summary. */
rule(method.update, (request, context, generic) => {
  const stored = documents(context).get(request.id || request.legalDocument?.id || "");
  const free = new Set(["title", "summary"]);
  const paths = request.updateMask?.paths ?? [];
  // A locked document accepts only an update that names its fields, all of them free. An empty
  // mask is refused, since it does not limit what changes. Only the part before the first dot
  // counts.
  if (!isDraft(stored) && !(paths.length && paths.every((path) => free.has(path.split(".")[0]!))))
    throw refusal(stored, ": o texto, as partes, o valor e a vigência não mudam mais.");
  // Beyond this point there is only a draft edited by someone who may not approve. The edit sends
  // it to pending approval, even if an approver had created it as a draft.
  if (!isDraft(stored) || draftOf(context) === "DOCUMENT_STATUS_DRAFT") return generic(request);
  return context.transaction(() => {
    const { legalDocument = {} } = generic(request);
    return { legalDocument: inStatus(context, legalDocument, draftOf(context)) };
  });
});
rule(method.delete, ({ id = "", hard }, context, generic) => {
  const stored = documents(context).get(id);
  // Drafts and canceled documents can be deleted; approved, signed and terminated ones cannot.
  if (!isDraft(stored) && stored.status !== "DOCUMENT_STATUS_CANCELED")
    throw refusal(stored, ". Cancele em vez de excluir.");
  return generic({ id, hard });
});

/**
 * Later members win: `more` replaces stored values, and `status` replaces both.
 */
const inStatus = (
  context: Context,
  stored: LegalDocumentJson,
  status: DocumentStatusJson,
  more: LegalDocumentJson = {},
) => documents(context).update(stored.id!, { ...stored, ...more, status });

/** The members that an approval covers. */
const termsOf = (document: LegalDocumentJson) =>
  pick(document, ["blocks", "source", "values", "parties", "value", "startDate", "endDate"]);

/** A copy of another customer's contract keeps his parties or his record: one of them would read and sign what is the other's. */
function demandCustomer(context: Context, { source, parties = [] }: LegalDocumentJson): void {
  // Reads the customer from the record that the text takes its data from. If that gives no name,
  // there is nothing to compare and the check passes.
  const record = valuesFor(context, { sourceType: source?.type, recordId: source?.id });
  const [name = "", document = ""] = [record["pessoa.nome"], onlyCpfCnpj(record["pessoa.documento"])];
  // The same name or the same CPF/CNPJ is enough. An empty document number never counts as equal,
  // or two parties without one would match.
  const isHis = (party: PartyJson) =>
    foldWords(party.name) === foldWords(name) || (document && onlyCpfCnpj(party.document) === document);
  // One matching party is enough; the others may be anyone.
  if (!name || parties.some(isHis)) return;
  // Parties without a name add nothing to the message.
  const names = parties.flatMap((party) => party.name || []).join(" e ");
  throw new Refusal(
    409,
    "OTHER_PARTIES",
    `Os dados do texto são de ${name}, e quem assina é ${names}. Confira o registro e as partes.`,
  );
}

rule(method.approve, ({ id = "", shown, otherParties }, context) =>
  context.transaction(() => {
    const stored = documents(context).get(id);
    // A repeated approval returns the document unchanged, with its first date and approver.
    if (stored.status === "DOCUMENT_STATUS_APPROVED") return { legalDocument: stored };
    if (!isDraft(stored)) throw refusal(stored, ".");
    if (!stored.blocks?.length) throw invalid("Escreva o texto antes de aprovar.", "blocks");
    if (!stored.parties?.some(({ name }) => name?.trim()))
      throw invalid("Informe as partes antes de aprovar.", "parties");
    // Runs only if the caller sends what was shown on the screen, and covers only the members
    // chosen by `termsOf`.
    if (shown) demandSeen(stored, shown, termsOf, { what: "O contrato" });
    // The same values serve the check for open issues and the `approvedValues` stored below, so
    // what was checked is what is kept.
    const values = dataOf(context, stored);
    const { issues } = resolve(stored.blocks, values);
    // Any issue stops the approval, but the message names no more than three.
    if (issues.length)
      throw invalid(
        `O texto tem pendências: ${issues
          .slice(0, 3)
          .map(({ text }) => text)
          .join("; ")}.`,
        "blocks",
      );
    // `otherParties` is how the caller says that different parties are intended; it skips this
    // comparison only.
    if (!otherParties) demandCustomer(context, stored);
    // `approvedValues` is handed to `dataOf` later by the preview and the summary. The reason left
    // by an earlier cancellation or reopening is cleared.
    return {
      legalDocument: inStatus(context, stored, "DOCUMENT_STATUS_APPROVED", {
        approvedAt: new Date().toISOString(),
        approvedBy: context.user.name,
        approvedValues: namedIn(stored.blocks, values),
        statusReason: "",
      }),
    };
  }),
);

/**
 * Blanks alone are no reason. Returns the trimmed text, which is the form that gets stored.
 */
function demandReason(reason = ""): string {
  if (!reason.trim()) throw invalid("Informe o motivo.", "reason");
  return reason.trim();
}
rule(method.cancel, ({ id = "", reason }, context) =>
  context.transaction(() => {
    const stored = documents(context).get(id);
    // Checked before the reason, so canceling twice succeeds even without one.
    if (stored.status === "DOCUMENT_STATUS_CANCELED") return { legalDocument: stored };
    if (stored.status === "DOCUMENT_STATUS_TERMINATED") throw refusal(stored, " e não muda mais.");
    if (stored.status === "DOCUMENT_STATUS_SIGNED")
      throw refusal(stored, ". Um contrato assinado termina por um distrato.");
    // The reason is demanded before the envelopes are touched. Envelopes and document then change
    // in the same transaction, so one is not canceled without the other.
    const why = demandReason(reason);
    cancelEnvelopesOf(context, id, why);
    return { legalDocument: inStatus(context, stored, "DOCUMENT_STATUS_CANCELED", { statusReason: why }) };
  }),
);
rule(method.reopen, ({ id = "", reason }, context) =>
  context.transaction(() => {
    const stored = documents(context).get(id);
    if (isDraft(stored)) return { legalDocument: stored };
    // That leaves approved and canceled documents as the ones that can be reopened.
    if (stored.status === "DOCUMENT_STATUS_SIGNED" || stored.status === "DOCUMENT_STATUS_TERMINATED")
      throw refusal(stored, " e não pode ser reaberto.");
    const why = demandReason(reason);
    // Cancel open envelopes, since their text is no longer valid.
    cancelEnvelopesOf(context, id, why);
    // Removes what the approval wrote and the link to the envelope, so the text can change and the
    // next approval stores its values afresh.
    return {
      legalDocument: inStatus(context, stored, "DOCUMENT_STATUS_DRAFT", {
        statusReason: why,
        approvedAt: undefined,
        approvedBy: "",
        approvedValues: {},
        envelopeId: "",
      }),
    };
  }),
);

// --- Texts

const text = LegalTextService.method;
rule(text.variables, ({ sourceType }) => ({ groups: groupsOf(sourceType), formats }));
rule(text.preview, ({ blocks = [], sourceType, recordId, values, parties = [], documentId }, context) => {
  // Without an id, or if no document is found, the preview works without approved values. The
  // blocks come from the request, so text that is not yet saved can be shown.
  const { approvedValues } = (documentId && documents(context).find(documentId)) || {};
  const source = { type: sourceType, id: recordId };
  const resolved = resolve(blocks, dataOf(context, { source, values, approvedValues }));
  return { html: asHtml(resolved, parties), issues: resolved.issues };
});

/**
 * Refuses blank or overlong content before either reader starts on it.
 */
function demandText(content: string): string {
  if (!content.trim()) throw invalid("O arquivo não tem texto.", "content");
  if (content.length > MOST_TEXT) throw invalid("O texto é longo demais.", "content");
  return content;
}
rule(text.import, async ({ content = "", html, ai, aiIntegrationId }, context) => {
  const pieces = html ? piecesOf(demandText(content)) : linesAsPieces(demandText(content));
  // A page made only of tags passes `demandText` but yields no pieces.
  if (!pieces.length) throw invalid("O arquivo não tem texto.", "content");
  if (!ai) return blocksOf(pieces);
  // The AI gets plain words: formatting is dropped, the cells of a row are joined by " | ", and an
  // empty line separates the pieces.
  const texto = pieces
    .map(({ text: words, rows = [] }) =>
      [plain(words), ...rows.map((cells) => cells.map(plain).join(" | "))].filter(Boolean).join("\n"),
    )
    .join("\n\n");
  const { clausulas } = await askAi(context, arrangeText, { texto }, { integrationId: aiIntegrationId });
  return { blocks: asBlocks(clausulas, newId), warnings: ["Organizado por IA: confira o texto com o original."] };
});

/**
 * Title and text as one plain string beside the block's id: "Do prazo" and "12 meses." become "Do
 * prazo. 12 meses.". The review needs the id to attach its notes.
 */
const wordsOf = (blocks: readonly LegalBlockJson[]) =>
  linesOf(blocks).map((line) => ({ id: line.id, texto: plain([line.title, line.text].filter(Boolean).join(". ")) }));

rule(text.draft, async ({ description = "", kind = "", sourceType, aiIntegrationId }, context) => {
  if (!description.trim()) throw invalid("Descreva o documento.", "description");
  // Only the keys go to the AI, as placeholders in double braces. No values of a record are sent.
  const dados = groupsOf(sourceType).flatMap(({ items = [] }) => items.map(({ key }) => `{{${key}}}`));
  const { nome, clausulas } = await askAi(
    context,
    draftText,
    { descricao: description, tipo: kind, dados },
    { integrationId: aiIntegrationId },
  );
  return { name: nome, blocks: asBlocks(clausulas, newId), warnings: ["Escrito por IA: leia antes de usar."] };
});
rule(text.suggestClauses, async ({ blocks = [], context: about = "", aiIntegrationId }, context) => {
  const { sugestoes } = await askAi(
    context,
    suggestText,
    {
      texto: wordsOf(blocks)
        .map(({ texto }) => texto)
        .join("\n"),
      contexto: about,
    },
    { integrationId: aiIntegrationId },
  );
  // Each suggestion is converted on its own so that its reason stays with its block. One that
  // yields no block is dropped.
  return {
    suggestions: sugestoes
      .map(({ motivo, ...clause }) => ({ reason: motivo, block: asBlocks([clause], newId)[0] }))
      .filter(({ block }) => block),
  };
});
rule(text.review, async ({ blocks = [], aiIntegrationId }, context) => {
  const blocos = wordsOf(blocks);
  const { notas } = await askAi(context, reviewText, { blocos }, { integrationId: aiIntegrationId });
  // The answer may name a block that was not sent. Such a note is kept, but with an empty
  // `blockId`.
  const known = new Set(blocos.map(({ id }) => id));
  // Any name other than RISK or WARNING counts as information.
  const severity = (name: string): NoteSeverityJson =>
    name === "RISK" ? "NOTE_SEVERITY_RISK" : name === "WARNING" ? "NOTE_SEVERITY_WARNING" : "NOTE_SEVERITY_INFO";
  // Notes without text are left out.
  return {
    notes: notas
      .filter(({ texto }) => texto)
      .map(({ bloco, gravidade, texto }) => ({
        blockId: known.has(bloco) ? bloco : "",
        severity: severity(gravidade),
        text: texto,
      })),
  };
});
rule(
  text.summarize,
  async ({ blocks = [], sourceType, values, parties = [], documentId, aiIntegrationId }, context) => {
    if (!blocks.length) throw invalid("Escreva o texto antes de resumir.", "blocks");
    const { source, approvedValues } = (documentId && documents(context).find(documentId)) || {};
    // The type in the request wins over the stored one, but the record id comes from the stored
    // document alone. Without a document, the text is resolved with no record behind it.
    const about = { type: sourceType || source?.type, id: source?.id };
    // Resolved first, so the AI summarizes the lines that `resolve` returns and not the raw
    // blocks.
    const { lines } = resolve(blocks, dataOf(context, { source: about, values, approvedValues }));
    const { resumo } = await askAi(
      context,
      summarizeText,
      {
        partes: parties.map(({ name = "" }) => name).filter(Boolean),
        clausulas: lines.map((line) => plain(line.text)).filter(Boolean),
      },
      { integrationId: aiIntegrationId },
    );
    return { summary: resumo };
  },
);
