/** The accountant's profile, and his requests for access to companies. */
import type { ContadorJson } from "#schema/config/fiscal_pb.js";
import {
  PedidoAcompanhamentoSchema,
  ParceiroService,
  type ConviteJson,
  type GrupoContadorJson,
  type PedidoAcompanhamentoJson,
} from "#schema/parceiro/parceiro_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import {
  formatDocument,
  isEmail,
  isValidCnpj,
  isValidCpf,
  onlyCpfCnpj,
  onlyNumber,
} from "../../../src/core/format/text.ts";
import { demandPatience, noteFailure } from "../../core/access/attempts.ts";
import { type Context } from "../../core/context.ts";
import { closedBecause } from "../../core/access/companyState.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { calledName, sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import { invitationsFor, remindAccountant, tellCompany } from "./invitations.ts";
import { profileOf, saveProfile, sessionView } from "./profiles.ts";
import { readState } from "../cities/shared/states.ts";
import { accountantOf, clientOf, followedOrgs, plainEmail, saveAccountant } from "./shared/followed.ts";

const { method } = ParceiroService;
const DAY = 86_400_000;

// --- Requests for access: only the company can accept, and until then they reveal nothing

const requests = (context: Context) => context.records(PedidoAcompanhamentoSchema, "");
/**
 * Newest first, and without looking at respondidoEm, so answered requests are in this list too.
 */
const openRequests = (context: Context) =>
  requests(context).list({
    match: { parceiroId: context.partner.id },
    orderBy: [{ fieldName: "enviadoEm", direction: "DESC" }],
  });
/**
 * True only after more than 24 hours: a request sent on Monday at 10:00 can be repeated on Tuesday
 * just after 10:00, not at 10:00 sharp. A missing date parses to NaN, whose comparison is false,
 * so such a request can't be repeated.
 */
const mayRemind = ({ enviadoEm = "" }: PedidoAcompanhamentoJson) => Date.now() - Date.parse(enviadoEm) > DAY;

/**
 * Leaves out orgId, so the answer does not tell the accountant whether a company with this
 * document was found.
 */
const requestView = (request: PedidoAcompanhamentoJson): ConviteJson => ({
  id: request.id,
  nome: request.nome,
  cpfCnpj: request.cpfCnpj,
  email: request.email,
  situacao: "PEDIDO",
  desde: request.enviadoEm,
  podeLembrar: mayRemind(request),
});

/** Notifies the company, if it uses this system, and writes to the address that the accountant gave. */
function send(context: Context, request: PedidoAcompanhamentoJson): void {
  const profile = profileOf(context, context.partner);
  // Both texts come from the accountant's profile and end up in a title, a subject and a message,
  // so they go through calledName first.
  const [nome, escritorio] = [profile.nome, profile.escritorio].map(calledName);
  // The office is set between commas: "Ana, de Contas," with one, plain "Ana" without.
  const office = escritorio ? `${nome}, de ${escritorio},` : nome;
  // The name that he typed could be any text.
  const company = `a empresa de CNPJ ou CPF ${formatDocument(request.cpfCnpj!)}`;
  // orgId is set only if a company with this document was found when the request was stored. The
  // mail below goes out in both cases.
  if (request.orgId)
    tellCompany(
      context,
      request.orgId,
      `${nome} quer acompanhar a empresa`,
      "O contador pede acesso às notas fiscais e aos arquivos do mês. Decida no cartão do contador, nas configurações fiscais.",
    );
  sendMail(context, {
    to: request.email!,
    subject: `${nome} quer acompanhar a sua empresa`,
    text:
      `Olá.\n\n${office} (${context.partner.email}) pede para acompanhar ${company} como contador.\n\n` +
      "Quem decide é a empresa: um administrador encontra o pedido nas configurações fiscais, no cartão do contador. Se você não conhece esta pessoa, ignore a mensagem.",
    action: { text: "Abrir as configurações", path: "/configuracoes?aba=fiscal" },
  });
}

/** Open requests. Accepted ones have become clients; refused ones look the same as unanswered ones. */
const waiting = (context: Context) => {
  // Collected once as a set, so that the filter does not read the followed companies again for
  // each request.
  const followed = new Set(followedOrgs(context).map(({ id }) => id));
  // A request without orgId has no company to compare with and stays in the list.
  return openRequests(context).filter(({ orgId }) => !orgId || !followed.has(orgId));
};

// Joins three lists: invitations received, own requests still waiting, and companies already
// followed. The id is that of the company in the first and third list, but that of the request in
// the second. So reenviaConvite expects a company's id and lembra expects ids of requests.
rule(method.listConvites, (_request, context) => ({
  convites: [
    ...invitationsFor(context, context.partner.email!).map(({ org, contador }) => ({
      id: org.id,
      nome: companyName(org),
      cpfCnpj: org.cpfCnpj,
      email: contador.acompanhamento!.email,
      situacao: "RECEBIDO",
      desde: contador.acompanhamento!.convidadoEm,
      podeLembrar: true,
    })),
    ...waiting(context).map(requestView),
    ...followedOrgs(context).map((org) => ({
      id: org.id,
      nome: companyName(org),
      cpfCnpj: org.cpfCnpj,
      email: org.email,
      situacao: "ATIVO",
      desde: accountantOf(context, org.id!).acompanhamento?.ativoDesde,
    })),
  ],
}));

rule(method.reenviaConvite, ({ id }, context) => {
  // Searches only the invitations for the accountant's own address, so the id of another company
  // ends as not found.
  const invitation = invitationsFor(context, context.partner.email!).find(({ org }) => org.id === id);
  if (!invitation) throw notFound("Este convite não vale mais.");
  // The name contains the company's id, so the waiting time counts for each company separately.
  const name = `partner invitation ${id}`;
  demandPatience(name);
  // Noted although nothing failed: this is how a resend is counted for demandPatience. It comes
  // after the check and before the mail.
  noteFailure(name);
  remindAccountant(context, invitation.org.id!);
  return { mensagem: `Enviamos o link de novo para ${invitation.contador.acompanhamento!.email}.` };
});

// Asks a company for access by its document. All checks come before the transaction, and the cheap
// ones on the input before those that read records. The limit of 30 counts just the requests sent
// or repeated within the last day, so older ones do not block new ones.
rule(method.apresenta, ({ empresa = {} }, context) => {
  const [nome, email, cpfCnpj] = [(empresa.nome ?? "").trim(), plainEmail(empresa.email), onlyCpfCnpj(empresa.cpfCnpj)];
  if (nome.length < 2) throw invalid("Informe o nome da empresa.", "empresa.nome");
  if (!isValidCnpj(cpfCnpj) && !isValidCpf(cpfCnpj)) throw invalid("Informe um CNPJ ou CPF válido.", "empresa.cpfCnpj");
  if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "empresa.email");
  // There is one request for each accountant and document. Asking again after a day renews that
  // record instead of adding a second one.
  const known = requests(context).first({ match: { parceiroId: context.partner.id, cpfCnpj } });
  if (known && !mayRemind(known)) throw invalid("Você já pediu a esta empresa hoje. Espere a resposta até amanhã.");
  // Limit of open requests, against spam.
  if (openRequests(context).filter((request) => !mayRemind(request)).length >= 30)
    throw invalid("Você já enviou 30 pedidos nas últimas 24 horas. Continue amanhã.");
  // The request, the profile and the messages belong together: if a later step throws, no request
  // stays behind that the company was not told about.
  return context.transaction(() => {
    // Prefer an active record of the company: nobody reads the notifications of a closed one.
    const companies = context.orgs.list({ match: { cpfCnpj: [cpfCnpj, formatDocument(cpfCnpj)] } });
    // Falls back to the first closed record, and to undefined if the document is unknown here. The
    // request is stored in that case too, without orgId.
    const company = companies.find((org) => !closedBecause(org)) ?? companies[0];
    // The company is looked up anew each time, so a repeated request also finds one that was
    // registered after the first. Clearing respondidoEm opens an answered request again.
    const content: PedidoAcompanhamentoJson = {
      parceiroId: context.partner.id,
      orgId: company?.id,
      nome,
      email,
      cpfCnpj,
      enviadoEm: new Date().toISOString(),
      respondidoEm: undefined,
    };
    // content is spread last, so the new name, address and date replace the old ones while the
    // record keeps its id.
    const request = known
      ? requests(context).update(known.id!, { ...known, ...content })
      : requests(context).create(content);
    // Writes the profile back as it reads now, so that the accountant has a stored one from the
    // first request on, as after accepting an invitation.
    saveProfile(context, context.partner, profileOf(context, context.partner));
    send(context, request);
    return { convite: requestView(request) };
  });
});

rule(method.lembra, ({ ids = [] }, context) => {
  // Ids that are unknown, already accepted or younger than a day are dropped without an error.
  // With three ids, one of them sent an hour ago, enviados is 2.
  const due = waiting(context).filter((request) => ids.includes(request.id!) && mayRemind(request));
  context.transaction(() => {
    // The new date starts another day of waiting. Clearing respondidoEm brings a refused request
    // before the company again, because suggestionFor looks for unanswered ones only.
    for (const request of due)
      send(
        context,
        requests(context).update(request.id!, {
          ...request,
          enviadoEm: new Date().toISOString(),
          respondidoEm: undefined,
        }),
      );
  });
  return { enviados: due.length };
});

// --- Data of the accountant that companies store

rule(method.listContadoresClientes, ({ main = "" }, context) => {
  // The same search text is used twice: folded for names, and reduced to a document number for CPF
  // and CNPJ.
  const [wanted, digits] = [fold(main.trim()), onlyCpfCnpj(main)];
  // An empty search finds everything, since every string includes the empty one. Documents are
  // compared from three characters on: "12" searches names only, "123" also finds documents that
  // contain it.
  const isFound = ({ nome = "", cpfCnpj = "" }: { nome?: string; cpfCnpj?: string }) =>
    fold(nome).includes(wanted) || (digits.length > 2 && onlyCpfCnpj(cpfCnpj).includes(digits));
  // Both lists are required in this type, so that clients and requests can be pushed without a
  // check.
  const groups = new Map<string, GrupoContadorJson & Required<Pick<GrupoContadorJson, "clientes" | "convidaveis">>>();
  const groupOf = (contador: ContadorJson) => {
    // The same accountant can be written differently in each company, so the document is the first
    // choice as key. Without it the first filled one of CRC, name and address counts, folded so
    // that spelling matters less.
    const chave = onlyCpfCnpj(contador.cpfCnpj) || fold((contador.crc || contador.nome || contador.email) ?? "");
    // The first entry of a group decides its name and detail; later ones only add to the lists.
    // Missing parts of the detail are left out together with their separator.
    const found = groups.get(chave) ?? {
      chave,
      nome: contador.nome || contador.email,
      detalhe: [contador.crc && `CRC ${contador.crc}`, contador.cpfCnpj && formatDocument(contador.cpfCnpj)]
        .filter(Boolean)
        .join(" · "),
      clientes: [],
      convidaveis: [],
    };
    // For a group that exists this puts the same object back, so the lists filled so far stay.
    groups.set(chave, found);
    return found;
  };
  for (const org of followedOrgs(context)) {
    // Splits off the state of the access, so that only its start date goes into the answer.
    const { acompanhamento, ...contador } = accountantOf(context, org.id!);
    const client = {
      orgId: org.id,
      nome: companyName(org),
      cpfCnpj: org.cpfCnpj,
      contador,
      ativoDesde: acompanhamento?.ativoDesde,
    };
    // A client is shown if the search finds the company or the name of its accountant.
    if (isFound(client) || fold(contador.nome ?? "").includes(wanted)) groupOf(contador).clientes.push(client);
  }
  const asked = waiting(context).map(requestView).filter(isFound);
  // Add companies with an open request of this accountant, under his own profile.
  if (asked.length)
    groupOf({ ...profileOf(context, context.partner), email: context.partner.email }).convidaveis.push(...asked);
  // Compares by Portuguese rules, so that accented names stand beside the plain ones and not after
  // z.
  return { grupos: [...groups.values()].sort((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR")) };
});

/**
 * Plain text fields, which atualizaContadorCliente trims and cuts to 120 characters. Fields with a
 * format of their own are handled there one by one.
 */
const texts = [
  "nome",
  "crc",
  "telefone",
  "endEndereco",
  "endNumero",
  "endBairro",
  "endCidade",
] as const satisfies (keyof ContadorJson)[];

rule(method.atualizaContadorCliente, ({ orgId, dados = {} }, context) => {
  // Everything below uses the company that clientOf answers, and its orgId instead of the one in
  // the request.
  const client = clientOf(context, orgId);
  const email = plainEmail(dados.email);
  // The form replaces these fields as a whole: one that is missing from dados is stored empty and
  // does not keep its old value. An exempt company has no ie, so that is emptied even if one was
  // sent.
  const contador: ContadorJson = {
    ...Object.fromEntries(texts.map((name) => [name, (dados[name] ?? "").trim().slice(0, 120)])),
    email,
    cpfCnpj: onlyCpfCnpj(dados.cpfCnpj),
    cnpjEscritorio: onlyCpfCnpj(dados.cnpjEscritorio),
    isentoIe: dados.isentoIe,
    ie: dados.isentoIe ? "" : (dados.ie ?? "").trim().slice(0, 20),
    endCep: onlyNumber(dados.endCep).slice(0, 8),
    endCidadeCodigo: onlyNumber(dados.endCidadeCodigo).slice(0, 7),
    endUf: readState(dados.endUf, "endUf"),
  };
  // The checks run on the cleaned values. Only the name is required; an empty address or document
  // passes, a wrong one does not.
  if (!contador.nome) throw invalid("Informe o nome do contador.", "dados.nome");
  if (email && !isEmail(email)) throw invalid("Confira o e-mail do contador.", "dados.email");
  const { cpfCnpj, cnpjEscritorio } = contador;
  if (cpfCnpj && !isValidCpf(cpfCnpj) && !isValidCnpj(cpfCnpj))
    throw invalid("Confira o CPF ou CNPJ do contador.", "dados.cpfCnpj");
  if (cnpjEscritorio && !isValidCnpj(cnpjEscritorio))
    throw invalid("Confira o CNPJ do escritório.", "dados.cnpjEscritorio");
  return context.transaction(() => {
    // A new address ends the access; only the company can grant it again.
    const acessoEncerrado = email !== plainEmail(context.partner.email);
    // current comes first, so that fields which this form does not know survive. acompanhamento
    // comes last and is dropped if the address is no longer the accountant's own, which includes
    // an empty one.
    const saved = saveAccountant(client, client.orgId, (current) => ({
      ...current,
      ...contador,
      acompanhamento: acessoEncerrado ? undefined : current.acompanhamento,
    }));
    if (acessoEncerrado) {
      tellCompany(
        context,
        client.orgId,
        `${context.partner.name} deixou de acompanhar a empresa`,
        email
          ? `O contador informado agora é ${contador.nome} (${email}). Para que ele acompanhe, convide-o nas configurações.`
          : "A empresa está sem o e-mail de um contador.",
      );
    }
    // The state of the access is taken out of the answer; acessoEncerrado tells the accountant
    // what he needs to know about it.
    const { acompanhamento: _ours, ...shown } = saved;
    return { orgId: client.orgId, contador: shown, acessoEncerrado };
  });
});

// --- The accountant's profile

const profileAnswer = (context: Context) => ({
  perfil: profileOf(context, context.partner),
  sessao: sessionView(context, context.partner),
});

rule(method.getPerfil, (_request, context) => profileAnswer(context));

rule(method.atualizaPerfil, ({ perfil = {} }, context) => {
  const { nome = "", crc = "", escritorio = "", telefone = "" } = perfil;
  // Cleaned before the checks, so that punctuation in a document does not matter.
  const [cpfCnpj, cnpjEscritorio] = [onlyCpfCnpj(perfil.cpfCnpj), onlyCpfCnpj(perfil.cnpjEscritorio)];
  if (nome.trim().length < 2) throw invalid("Informe seu nome.", "perfil.nome");
  if (cpfCnpj && !isValidCpf(cpfCnpj) && !isValidCnpj(cpfCnpj))
    throw invalid("Confira o CPF ou CNPJ.", "perfil.cpfCnpj");
  if (cnpjEscritorio && !isValidCnpj(cnpjEscritorio))
    throw invalid("Confira o CNPJ do escritório.", "perfil.cnpjEscritorio");
  // Must be read before saving, because the comparison below needs the old dadosDesde.
  const before = profileOf(context, context.partner);
  const saved = saveProfile(context, context.partner, {
    nome: nome.trim(),
    crc: crc.trim(),
    escritorio: escritorio.trim(),
    telefone: telefone.trim(),
    cpfCnpj,
    cnpjEscritorio,
  });
  // saveProfile decides whether the date moves. If it stays, nobody is notified; if it moves,
  // suggestionFor can offer the new data to the companies.
  if (saved.dadosDesde !== before.dadosDesde) {
    // Only a notice goes out: the companies' own copies of the data change when they accept the
    // suggestion.
    for (const { id } of followedOrgs(context))
      tellCompany(
        context,
        id!,
        "O contador mudou os dados dele",
        `${saved.nome} informou dados novos. Veja no cartão do contador se quer usá-los.`,
      );
  }
  // Reads the profile again, so the answer shows what was stored and not what was sent.
  return profileAnswer(context);
});
