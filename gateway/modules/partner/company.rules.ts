/** A company's decisions on its accountant: his access, and the data to take over from him. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { ContadorJson } from "#schema/config/fiscal_pb.js";
import { ParceiroEmpresaService, type SugestaoContadorResponseJson } from "#schema/parceiro/empresa_pb.js";
import { PedidoAcompanhamentoSchema, type ParceiroJson } from "#schema/parceiro/parceiro_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { Context, enterOrg } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import { grantAccess, inviteAccountant } from "./invitations.ts";
import { profileOf } from "./profiles.ts";
import { accountantOf, plainEmail, saveAccountant } from "./shared/followed.ts";

const { method } = ParceiroEmpresaService;

/** The company's context, if the user may decide there. It need not be his current one. */
function decideIn(context: Context, orgId = ""): Context {
  // The result is not used: the call is here to stop a user who may not enter this company.
  enterOrg(context.store, context.user, orgId, context.caller.session?.deviceId);
  // Keeps the caller and changes only the company, so that the permission is asked in the company
  // concerned and not in the current one.
  const company = new Context(context.store, { ...context.caller, orgId });
  company.demand("sistema.config.altera");
  // Refuse support users, since the accountant's access would last longer than their own.
  if (company.support) throw forbidden("O suporte não decide quem acompanha a empresa.");
  return company;
}

rule(method.convidaContador, ({ orgIds = [] }, context) => {
  // The set removes repeated ids, so [a, a, b] sends two invitations. All companies are checked
  // before the first one is invited.
  const companies = [...new Set(orgIds)].map((orgId) => decideIn(context, orgId));
  if (!companies.length) throw invalid("Escolha a empresa.", "orgIds");
  // One transaction for all: if one company has no valid address for its accountant,
  // inviteAccountant throws and the others are not invited either.
  return context.transaction(() => ({
    enviados: companies.map((company) => ({ orgId: company.orgId, email: inviteAccountant(company, company.orgId) })),
  }));
});

rule(method.revogaContador, ({ orgId = "" }, context) => {
  const company = decideIn(context, orgId);
  // Nothing is written if there is neither access nor an invitation. Otherwise the whole state
  // goes, conviteId included, so a link that was sent stops matching as well.
  if (accountantOf(company, orgId).acompanhamento)
    saveAccountant(company, orgId, (contador) => ({ ...contador, acompanhamento: undefined }));
  return {};
});

// --- Results

const SHOWN = 50;

/** Text for the accountant on a change of the settings; nothing for most changes. */
function changeText(before: ContadorJson, after: ContadorJson): string | undefined {
  const [was, is] = [before.acompanhamento, after.acompanhamento];
  // Compares only what matters to the reader. Noting the answer to a suggestion gives no text,
  // while a second invitation to the same address does, because its conviteId is new.
  if (was?.situacao !== is?.situacao || was?.parceiroId !== is?.parceiroId || was?.conviteId !== is?.conviteId) {
    // The new state is asked before the old one: from invited to active reads as the start of the
    // access, not as the end of the invitation.
    if (is?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO") return `${is.email} passou a acompanhar a empresa`;
    if (is?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_CONVIDADO") return `Convite enviado para ${is.email}`;
    if (was?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO")
      return `${was.email} deixou de acompanhar a empresa`;
    if (was?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_CONVIDADO")
      return `O convite para ${was.email} deixou de valer`;
  }
  // Both sides go through plainEmail, so a mere difference in spelling that it evens out gives no
  // entry.
  return plainEmail(before.email) === plainEmail(after.email)
    ? undefined
    : `E-mail do contador: ${plainEmail(after.email) || "nenhum"}`;
}

rule(method.historicoContador, ({ orgId = "" }, context) => {
  const company = decideIn(context, orgId);
  const versions = company.records(ConfigSchema).versions(orgId);
  // Past the end of the list the accountant is empty, so the oldest version is compared with
  // nothing.
  const accountant = (index: number): ContadorJson =>
    (versions[index]?.data as ConfigJson | undefined)?.dfe?.contador ?? {};
  return {
    mudancas: versions
      .flatMap(({ at, userName }, index) => {
        // The versions run from new to old, so the state before a change is at the next index.
        // With three versions, index 0 is compared with 1, 1 with 2, and 2 with the empty
        // accountant. The limit is applied afterwards and counts texts, not versions.
        const texto = changeText(accountant(index + 1), accountant(index));
        return texto ? [{ em: at, usuario: userName, texto }] : [];
      })
      .slice(0, SHOWN),
  };
});

/**
 * The keys also decide which fields news compares, and in which order the differences are shown.
 */
const captions = {
  nome: "Nome",
  email: "E-mail",
  crc: "CRC",
  cpfCnpj: "CPF ou CNPJ",
  cnpjEscritorio: "CNPJ do escritório",
  telefone: "Telefone",
} as const satisfies Partial<Record<keyof ContadorJson, string>>;
type Told = keyof typeof captions;

/** Members that differ; those that the accountant has not given stay. */
const news = (current: ContadorJson, said: Partial<Record<Told, string>>) =>
  (Object.keys(captions) as Told[])
    .filter((name) => said[name] && said[name] !== (current[name] ?? ""))
    .map((campo) => ({ campo, rotulo: captions[campo], atual: current[campo] ?? "", novo: said[campo]! }));

/**
 * Without the address: suggestionFor adds it only for a request for access, where accepting must
 * store it.
 */
const saidBy = ({ nome, crc, cpfCnpj, cnpjEscritorio, telefone }: ParceiroJson) => ({
  nome,
  crc,
  cpfCnpj,
  cnpjEscritorio,
  telefone,
});

/**
 * The two extra members are for respondeSugestao; sugestaoContador picks its fields one by one, so
 * they do not go out.
 */
interface Suggestion extends SugestaoContadorResponseJson {
  user?: UserJson;
  requestId?: string;
}

/** The accountant's changed data, or the newest request for access. */
function suggestionFor(company: Context): Suggestion {
  const { orgId } = company;
  const current = accountantOf(company, orgId);
  const { situacao, parceiroId, sugestaoRespondidaEm } = current.acompanhamento ?? {};
  if (situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO") {
    // If the user no longer exists there is no profile, which below counts as answered.
    const user = company.users.find(parceiroId ?? "");
    const profile = user && profileOf(company, user);
    // An answer covers all changes up to its date. Answered at 10:00, a profile from 09:00 is
    // settled and one from 11:00 is open. Without an answer 1970 stands in, so any dated profile
    // is new.
    const isAnswered =
      !profile?.dadosDesde || Date.parse(profile.dadosDesde) <= Date.parse(sugestaoRespondidaEm ?? "1970-01-01");
    const campos = isAnswered ? [] : news(current, saidBy(profile));
    // The id contains the date of the profile, so it changes as soon as the accountant changes his
    // data again.
    return campos.length
      ? { campos, id: `${parceiroId} ${profile!.dadosDesde}`, parceiro: profile!.nome, email: user!.email, user }
      : {};
  }
  // Requests are kept under an empty company id, as they are written by accountants, so the
  // company has to be part of the match.
  const requests = company.records(PedidoAcompanhamentoSchema, "");
  for (const request of requests.list({
    match: { orgId, respondidoEm: undefined },
    orderBy: [{ fieldName: "enviadoEm", direction: "DESC" }],
  })) {
    const user = company.users.find(request.parceiroId!);
    // A request whose user is gone, has no address or is blocked is passed over, and the next
    // older one gets its turn.
    if (!user?.email || user.blockedReason) continue;
    const profile = profileOf(company, user);
    // Include the address, so that a request with another one counts as new.
    return {
      campos: news(current, { ...saidBy(profile), email: plainEmail(user.email) }),
      id: `${request.id} ${plainEmail(user.email)}`,
      pedeAcesso: true,
      parceiro: profile.nome,
      email: user.email,
      user,
      requestId: request.id,
    };
  }
  return {};
}

rule(method.sugestaoContador, ({ orgId }, context) => {
  // Picks the fields by name, so that the user's record stays inside.
  const { campos, id, pedeAcesso, parceiro, email } = suggestionFor(decideIn(context, orgId));
  return { campos, id, pedeAcesso, parceiro, email };
});

rule(method.respondeSugestao, ({ orgId = "", aplicar = {} }, context) => {
  const company = decideIn(context, orgId);
  return company.transaction(() => {
    // Worked out again inside the transaction, so the decision rests on the present data and not
    // on what the page showed.
    const { campos = [], id, pedeAcesso, parceiro, user, requestId } = suggestionFor(company);
    // The id must be the one that the user saw. A second click fails here too, because the first
    // answer has settled that suggestion.
    if (!id || id !== aplicar.id)
      throw invalid("Esta sugestão mudou ou já foi respondida. Veja como ela está agora.", "aplicar.id");
    const respondidoEm = new Date().toISOString();
    // Marked for acceptance and refusal alike. After that an older request, if there is one,
    // becomes the next suggestion.
    if (requestId) {
      const requests = company.records(PedidoAcompanhamentoSchema, "");
      requests.update(requestId, { ...requests.get(requestId), respondidoEm });
    }
    // A refusal leaves the accountant's data as they are, and the accountant gets no message about
    // it.
    if (pedeAcesso && !aplicar.aceita)
      return { mensagem: `O pedido de ${parceiro} foi recusado.`, contador: accountantOf(company, orgId) };
    // A refused change of data stores no values, but the date below is still noted, so the same
    // suggestion does not come back.
    const values = aplicar.aceita ? Object.fromEntries(campos.map(({ campo, novo }) => [campo, novo])) : {};
    // For a request the state starts afresh, so a former accountant's id and invitation do not
    // carry over. For changed data it is kept and only the date is added.
    const contador = saveAccountant(company, orgId, (current) => ({
      ...current,
      ...values,
      acompanhamento: pedeAcesso
        ? { sugestaoRespondidaEm: respondidoEm }
        : { ...current.acompanhamento, sugestaoRespondidaEm: respondidoEm },
    }));
    if (!pedeAcesso)
      return {
        mensagem: aplicar.aceita ? "Os dados do contador foram atualizados." : "Os dados do contador ficam como estão.",
        contador,
      };
    const name = companyName(company.orgs.get(orgId));
    sendMail(company, {
      to: user!.email!,
      subject: `${name} aceitou o seu pedido`,
      text: `Olá, ${parceiro}.\n\nVocê agora acompanha ${name} pelo portal do parceiro.`,
      action: { text: "Abrir o portal", path: "/parceiro" },
    });
    // Runs after the save above, because grantAccess builds on the state stored there and keeps
    // its answer date.
    return { mensagem: `${parceiro} agora acompanha a empresa.`, contador: grantAccess(company, orgId, user!) };
  });
});
