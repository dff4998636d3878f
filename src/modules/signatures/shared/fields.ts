/*
 * Holds the Portuguese captions of the input fields for legal texts and for signing. Each table
 * names its message under OF and is checked against the JSON type of that message with satisfies,
 * which keeps the exact type of the table itself.
 */
import type { SignerJson, ResendRequestJson, SendRequestJson, SignRequestJson } from "#schema/esign/esign_pb.js";
import type { LegalDocumentJson, LegalTemplateJson } from "#schema/legaldocs/documents_pb.js";
import type { LegalClauseJson, LegalBlockJson, PartyJson } from "#schema/legaldocs/text_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const legalClauseFields = {
  [OF]: "legaldocs.LegalClause",
  title: { caption: "Nome" },
  category: { caption: "Categoria" },
} satisfies Fields<LegalClauseJson>;

export const legalBlockFields = {
  [OF]: "legaldocs.LegalBlock",
  title: { caption: "Título no documento" },
  text: { caption: "Texto" },
} satisfies Fields<LegalBlockJson>;

export const legalDocumentFields = {
  [OF]: "legaldocs.LegalDocument",
  title: { caption: "Título" },
  summary: { caption: "Resumo" },
} satisfies Fields<LegalDocumentJson>;

export const legalTemplateFields = {
  [OF]: "legaldocs.LegalTemplate",
  name: { caption: "Nome" },
} satisfies Fields<LegalTemplateJson>;

/**
 * Here document is the tax number of the party, not a legal document.
 */
export const partyFields = {
  [OF]: "legaldocs.Party",
  document: { caption: "CPF/CNPJ" },
  email: { caption: "E-mail" },
  phone: { caption: "Telefone" },
} satisfies Fields<PartyJson>;

/**
 * The caption of the name asks who else signs, so it suits a list of additional signers rather
 * than a plain name field.
 */
export const signerFields = {
  [OF]: "esign.Signer",
  name: { caption: "Mais quem assina" },
  email: { caption: "E-mail" },
  phone: { caption: "Telefone" },
  cpf: { caption: "CPF" },
} satisfies Fields<SignerJson>;

/**
 * Only the two addresses have captions; the channel and the ids that resend also sends are not
 * among them.
 */
export const resendFields = {
  [OF]: "esign.ResendRequest",
  email: { caption: "E-mail" },
  phone: { caption: "Telefone" },
} satisfies Fields<ResendRequestJson>;

/**
 * The items of the request have no caption, as itemOf builds them from the rows.
 */
export const sendForSignatureFields = {
  [OF]: "esign.SendRequest",
  message: { caption: "Mensagem" },
} satisfies Fields<SendRequestJson>;

export const signFields = {
  [OF]: "esign.SignRequest",
  typedName: { caption: "Seu nome completo" },
} satisfies Fields<SignRequestJson>;
