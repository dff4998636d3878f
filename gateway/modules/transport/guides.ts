/** Guides for taxes of other states (GNRE): made from notes or typed, and issued at the portal only once. */
import { GnreSchema, type GnreJson, type ItemJson, type ValorJson } from "#schema/gnre/gnre_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { toDayText } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { formatDocument, isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { FUND_VALUE, lapsedGuide, openGuide, TAX_VALUE } from "../../../src/modules/transport/shared/guideFields.ts";
import { destinationOf } from "../../../src/modules/nfe/shared/redoneItems.ts";
import type { Context } from "../../core/context.ts";
import { defineDispatch } from "../../core/dispatch.ts";
import { invalid } from "../../core/errors.ts";
import { makeLink } from "../../core/access/links.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { publicAddress } from "../../core/pages.ts";
import { newId, type Records } from "../../core/records.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { writeXml, type XmlObject } from "../../core/xml.ts";
import { isNoteBeingCancelled } from "../nfe/shared/cancellation.ts";
import { followNotes } from "../nfe/shared/orders.ts";
import { issuerOf, type Issuer } from "../nfe/shared/issuer.ts";
import { documentElement } from "../nfe/shared/anyDocument.ts";
import { gnrePortal, ESTIMATE, judgeGuide, PROCESSING, type PortalAnswer, type PortalRequest } from "./gnrePortal.ts";
import { demandNone } from "./ladingEmission.ts";
import { tellLate } from "./late.ts";
import { digits, fixed, text } from "./layout.ts";

export const guides = (context: Context): Records<typeof GnreSchema> => context.records(GnreSchema);
const labelOf = ({ ufFavorecida, nfeNumero }: GnreJson): string =>
  `guia de ${ufFavorecida}${nfeNumero ? ` da NF-e ${nfeNumero}` : ""}`;

/**
 * Call it before changing a stored guide: it throws as soon as openGuide no longer accepts the
 * situation, so that the record keeps matching what the portal was sent.
 */
export function demandOpen(guide: GnreJson): void {
  if (!openGuide(guide.situacao))
    throw invalid(`A ${labelOf(guide)} já foi enviada ao portal e não pode mais ser alterada.`);
}

/** The guide with its total, which includes fine and interest. */
export const completed = (guide: GnreJson): GnreJson => {
  // Values that are zero, empty or not numeric are dropped, and items without an id get one.
  // Existing ids stay, so completing a guide twice does not renumber its items.
  const itens = (guide.itens ?? []).map((item): ItemJson => ({
    ...item,
    id: item.id || newId(),
    valores: (item.valores ?? []).filter(({ valor }) => Number(valor)),
  }));
  // The type is 0 for up to one item, 1 for several items of one receita, and 2 if the receitas
  // differ. Two notes that each owe 100102 give 1; one note that owes 100099 and 100102 gives 2.
  // The total is always computed again, so a valorTotal passed in has no effect.
  return {
    ...guide,
    itens,
    tipoGnre: itens.length > 1 ? (new Set(itens.map(({ receita }) => receita)).size > 1 ? 2 : 1) : 0,
    valorTotal: sum(itens.flatMap(({ valores = [] }) => valores.map(({ valor }) => valor))),
  };
};
/**
 * The guide must already have an id, which the type does not enforce. Callers should go on with
 * the returned record.
 */
export const keepGuide = (context: Context, guide: GnreJson): GnreJson => guides(context).update(guide.id!, guide);

export const taxpayerOf = (issuer: Issuer) => ({
  cpfCnpj: issuer.cnpj,
  ie: issuer.ie,
  razaoSocial: issuer.nome,
  municipioCodigo: issuer.cidadeCodigo,
  uf: issuer.uf,
  endereco: [issuer.endereco, issuer.numero].filter(Boolean).join(", "),
  cep: issuer.cep,
  telefone: issuer.telefone,
});

// --- Making guides from notes

const SUBSTITUTION = "100099";
/**
 * Both codes must also be in the portal's list of receitas, or its check rejects the items made
 * here.
 */
const CONSUMER = "100102";

/**
 * A missing tax counts as zero, and amounts below one cent are left out. An empty result therefore
 * means that nothing is due, which is how itemsOf decides to skip a receita.
 */
const amounts = (tax: unknown, fund: unknown): ValorJson[] =>
  [
    { tipo: TAX_VALUE, valor: Number(tax ?? 0) },
    { tipo: FUND_VALUE, valor: Number(fund ?? 0) },
  ].filter(({ valor }) => toCents(valor) > 0);

/**
 * Turns one note into at most two items, one for each receita, by adding up the taxes of its
 * products. Two products with stValor 80 and 20 and no fund give a single item of 100099 with one
 * value of 100.
 */
function itemsOf(note: NfeJson): ItemJson[] {
  const taxes = (note.produtos ?? []).map(({ impostos }) => impostos?.icms);
  const due: [receita: string, valores: ValorJson[]][] = [
    [SUBSTITUTION, amounts(sum(taxes.map((icms) => icms?.stValor)), sum(taxes.map((icms) => icms?.stFcpValor)))],
    [
      CONSUMER,
      amounts(
        sum(taxes.map((icms) => icms?.interestadualValorDestino)),
        sum(taxes.map((icms) => icms?.interestadualFcpValor)),
      ),
    ],
  ];
  const { pessoa = {} } = note;
  // Only receitas with something due become items. Each one names the note as its source document
  // and the note's customer as recipient, and falls due today.
  return due
    .filter(([, valores]) => valores.length)
    .map(([receita, valores]) => ({
      receita,
      valores,
      documentoOrigem: { tipo: "10", numero: String(note.numero ?? "") },
      dataVencimento: startOf(today()),
      contribuinteDestinatario: {
        cpfCnpj: onlyCpfCnpj(pessoa.cpfCnpj),
        ie: pessoa.ie,
        razaoSocial: pessoa.nome,
        municipioCodigo: pessoa.endCidadeCod,
        uf: pessoa.endUf,
      },
    }));
}

/** Whether a note of the guide was cancelled, so that another guide has to replace it. */
const isVoid = (context: Context, { nfeIds = [] }: GnreJson): boolean =>
  nfeIds.some((id) => context.records(NfeSchema).find(id)?.situacao === "CANCELADA");

/** The valid guides of these notes. */
const guidesOf = (context: Context, nfeIds: readonly string[]): GnreJson[] =>
  nfeIds.length
    ? guides(context)
        .list({ conditions: [{ fieldName: "nfeIds", operator: "IN", value: nfeIds.join(",") }] })
        .filter((guide) => openGuide(guide.situacao) || !isVoid(context, guide))
    : [];

/** Refuses to restore a guide if another one has its notes by now: the tax would be paid twice. */
beforeRestoring(GnreSchema, (context, { id, nfeIds = [] }) => {
  // The guide being restored is left out by its id, so it cannot block itself. A guide without
  // notes finds no other and passes.
  const other = guidesOf(context, nfeIds).find((guide) => guide.id !== id);
  if (other) throw invalid(`A NF-e ${other.nfeNumero} já está em outra guia, de ${other.ufFavorecida}.`);
});

/** The guide of these notes; an existing one is returned, and a rejected one is filled in again. */
export function guideFromNotes(context: Context, ids: readonly string[]): GnreJson {
  // The search for an existing guide and the creation of a new one belong together: if they were
  // split, two calls for the same notes could both find none and each create a guide.
  return context.transaction(() => {
    // Repeated ids are removed first, because the comparison with a known guide below relies on
    // the number of ids.
    const wanted = [...new Set(ids)];
    const notes = wanted.map((id) => context.records(NfeSchema).get(id));
    const [known] = guidesOf(context, wanted);
    // Order does not matter: a guide of A and B is the same for a request of B and A. A request
    // for A alone is not, and is refused below, since the note would be in two guides.
    const isSame = known && known.nfeIds!.length === wanted.length && wanted.every((id) => known.nfeIds!.includes(id));
    if (known && !isSame)
      throw invalid(
        `A NF-e ${notes.find(({ id }) => known.nfeIds!.includes(id!))?.numero ?? ""} já está em outra guia, de ${known.ufFavorecida}. Uma nota entra em uma guia só.`,
        "nfeIds",
      );
    // Returned before the notes are checked, so asking again for the same notes gives the same
    // guide and changes nothing. Only a rejected guide goes on and is filled in from the notes
    // again.
    if (known && known.situacao !== "SITUACAO_REJEITADA") return known;

    const issuer = issuerOf(context);
    const wrong = notes.find(({ tipo, situacao }) => tipo !== "nfe" || situacao !== "AUTORIZADA");
    if (wrong)
      throw invalid(
        `A NF-e ${wrong.numero || "sem número"} está ${wrong.situacao}. A guia é feita de notas AUTORIZADAS.`,
        "nfeIds",
      );
    // A note without a destination counts as one for the issuer's own state, which leads to no
    // items below.
    const states = [...new Set(notes.map((note) => destinationOf(note) || issuer.uf))];
    if (states.length > 1)
      throw invalid(
        `Estas notas vão para estados diferentes (${states.join(", ")}). Faça uma guia para cada estado.`,
        "nfeIds",
      );
    const [ufFavorecida = ""] = states;
    // A sale within the issuer's state owes nothing to another one. The empty list makes the check
    // below refuse it together with notes that carry no such tax.
    const itens = ufFavorecida === issuer.uf ? [] : notes.flatMap(itemsOf);
    if (!itens.length)
      throw invalid(
        notes.length > 1
          ? "Estas notas não devem ICMS a outro estado: não há guia a gerar."
          : "Esta nota não deve ICMS a outro estado: não há guia a gerar.",
        "nfeIds",
      );
    // An empty list of notes has already been refused for having no items, so there is a first
    // note here. The guide shows the key and number of that one only, while nfeIds holds all of
    // them.
    const [first] = notes;
    const guide = completed({
      situacao: "SITUACAO_DIGITADA",
      ufFavorecida,
      itens,
      nfeIds: wanted,
      nfeChave: first!.chave,
      nfeNumero: first!.numero,
      contribuinteEmitente: taxpayerOf(issuer),
      dataPagamento: startOf(today()),
    });
    // Spreading the known guide first keeps its id and its envio counter. The counter has to
    // survive, or the next attempt would use an idempotency key that was already spent on the
    // rejected one.
    return known ? keepGuide(context, { ...known, ...guide, rejeicoes: [] }) : guides(context).create(guide);
  });
}

// --- Issuing at the portal

function faultsOf(guide: GnreJson): string[] {
  const { contribuinteEmitente: taxpayer = {}, itens = [] } = guide;
  const document = onlyCpfCnpj(taxpayer.cpfCnpj);
  // Each check gives its message or false, and the filter keeps the messages, so the user sees all
  // faults at once. The total is tested as "not above zero" so that NaN is caught as well.
  return [
    !(isValidCnpj(document) || isValidCpf(document)) && "O CPF ou CNPJ do contribuinte não é válido.",
    !taxpayer.razaoSocial && "Informe o nome do contribuinte.",
    !itens.length && "A guia não tem nenhuma receita.",
    !(toCents(guide.valorTotal) > 0) && "O valor da guia precisa ser maior que zero.",
    ...itens.flatMap((item) => [
      !item.receita && "Escolha a receita da guia.",
      !item.dataVencimento && "Informe o vencimento.",
    ]),
  ].filter((fault): fault is string => Boolean(fault));
}

/**
 * The municipality goes without the two leading digits of its code, which stand for the state:
 * "3550308" becomes "50308". Without a code the result is undefined and not an empty string.
 */
const person = ({
  cpfCnpj = "",
  razaoSocial,
  municipioCodigo,
}: NonNullable<GnreJson["contribuinteEmitente"]>): XmlObject => ({
  identificacao: documentElement(cpfCnpj),
  razaoSocial: text(razaoSocial),
  municipio: onlyNumber(municipioCodigo).slice(2) || undefined,
});

/** The guide as XML in the portal's layout. */
function guideXml(guide: GnreJson): string {
  // Expects a guide that has gone through completed, as it copies type and total without computing
  // them. Optional parts become undefined when their key value is absent: a reference needs its
  // month, which is padded from 3 to "03", and extra fields without a value are left out.
  const { contribuinteEmitente: taxpayer = {}, itens = [] } = guide;
  return writeXml("TLote_GNRE", {
    "@xmlns": "http://www.gnre.pe.gov.br",
    "@versao": "2.00",
    guias: {
      TDadosGNRE: {
        "@versao": "2.00",
        ufFavorecida: guide.ufFavorecida,
        tipoGnre: String(guide.tipoGnre ?? 0),
        contribuinteEmitente: {
          identificacao: documentElement(taxpayer.cpfCnpj),
          razaoSocial: text(taxpayer.razaoSocial),
          endereco: text(taxpayer.endereco),
          municipio: onlyNumber(taxpayer.municipioCodigo).slice(2) || undefined,
          uf: taxpayer.uf,
          cep: digits(taxpayer.cep),
          telefone: digits(taxpayer.telefone)?.slice(-11),
        },
        itensGNRE: {
          item: itens.map((item) => ({
            receita: item.receita,
            detalhamentoReceita: text(item.detalhamentoReceita, 6),
            documentoOrigem: item.documentoOrigem?.numero
              ? { "@tipo": item.documentoOrigem.tipo || "10", "#": item.documentoOrigem.numero }
              : undefined,
            produto: text(item.produto, 4),
            referencia: item.referencia?.mes
              ? { periodo: "0", mes: String(item.referencia.mes).padStart(2, "0"), ano: String(item.referencia.ano) }
              : undefined,
            dataVencimento: toDayText(item.dataVencimento),
            valor: (item.valores ?? []).map((value) => ({ "@tipo": value.tipo, "#": fixed(value.valor) })),
            convenio: text(item.convenio, 30),
            contribuinteDestinatario: item.contribuinteDestinatario?.cpfCnpj
              ? person(item.contribuinteDestinatario)
              : undefined,
            camposExtras: item.camposExtras?.length
              ? {
                  campoExtra: item.camposExtras
                    .filter(({ valor }) => valor)
                    .map(({ codigo, valor }) => ({ codigo, valor })),
                }
              : undefined,
          })),
        },
        valorGNRE: fixed(guide.valorTotal),
        dataPagamento: toDayText(guide.dataPagamento) || today(),
        identificadorGuia: guide.identificadorGuia,
      },
    },
  });
}

export const GUIDE_LINK = "gnre";
/**
 * The link carries only the guide's id and is made for 365 days. It is created when the guide is
 * settled as issued, and start clears it when an expired guide is issued again.
 */
const pdfAddress = (context: Context, id: string) =>
  publicAddress(`/api/public/guias/${makeLink(context, GUIDE_LINK, { id }, { days: 365, same: id })}`);

/** The guide for users: if its note was cancelled, it says that it must not be paid. */
export const shownGuide = (context: Context, guide: GnreJson): GnreJson =>
  isVoid(context, guide) ? { ...guide, notaCancelada: true, linhaDigitavel: "", codigoBarras: "", pdfLink: "" } : guide;

const cancelled = defineEvent({
  key: "fiscal.gnre.nota_cancelada",
  name: "Guia GNRE de nota cancelada",
  description: "A nota de uma guia já emitida foi cancelada: não há imposto a pagar por ela",
  group: "fiscal",
  permission: "fiscal.gnre.consulta",
});

/** When a note is cancelled, notifies those who pay its guide: it must not be paid, or the money can be claimed back. */
followNotes((context, { id = "", numero, situacao }) => {
  if (situacao !== "CANCELADA") return;
  // Only issued guides need this notice, since they can be paid. An open guide is stopped later,
  // when demandNotes looks at its notes before sending.
  const match = { situacao: "SITUACAO_EMITIDA" } as const;
  const conditions = [{ fieldName: "nfeIds", operator: "EQUALS" as const, value: id }];
  for (const guide of guides(context).list({ match, conditions })) {
    // The stored mark keeps the notice to one per guide. If a second note of the same guide is
    // cancelled, or the same change is reported again, nothing more is sent.
    if (guide.notaCancelada) continue;
    keepGuide(context, { ...guide, notaCancelada: true });
    // With several notes, part of the total is still owed for the others, so the advice differs:
    // make a new guide for them and claim back only the rest.
    const isOfOthers = guide.nfeIds!.length > 1;
    notify(context, {
      event: cancelled,
      title: `A NF-e ${numero} foi cancelada: não pague a guia de ${guide.ufFavorecida}`,
      body: isOfOthers
        ? `São ${formataDinheiro(guide.valorTotal)}, com o imposto de outras notas. Gere outra guia só delas; se esta já foi paga, peça ao estado a restituição do que sobra.`
        : `São ${formataDinheiro(guide.valorTotal)}. Se a guia já foi paga, peça a restituição ao estado.`,
      actionUrl: `/gnre?id=${guide.id}`,
    });
  }
});

/**
 * Runs before each sending, because a note may have changed since the guide was made. Guides that
 * were typed without notes pass both checks.
 */
function demandNotes(context: Context, { nfeIds = [], situacao }: GnreJson): void {
  const wrong = nfeIds.map((id) => context.records(NfeSchema).find(id)).find((note) => note?.situacao !== "AUTORIZADA");
  if (nfeIds.length && wrong)
    throw invalid(
      `A NF-e ${wrong.numero} está ${wrong.situacao}, e por ela não se paga imposto. ${openGuide(situacao) ? "Exclua esta guia." : "Gere outra guia, só das notas que ficaram."}`,
    );
  // A note whose cancellation is still waiting for an answer can pass the check above, so this has
  // to be asked separately. Otherwise a guide could be issued for a note that is about to become
  // void.
  const leaving = nfeIds.find((id) => isNoteBeingCancelled(context, id));
  if (leaving)
    throw invalid(
      `A NF-e ${context.records(NfeSchema).get(leaving).numero} está sendo cancelada. Espere a resposta da SEFAZ.`,
    );
}

/** A guide cannot be paid before today. */
const payable = (guide: GnreJson): GnreJson =>
  toDayText(guide.dataPagamento) < today() ? { ...guide, dataPagamento: startOf(today()) } : guide;

/**
 * Prepares one attempt and stores it as processing. A guide that is neither open nor expired comes
 * back untouched, so issuing it again neither raises envio nor builds new XML.
 */
function start(context: Context, id: string): GnreJson {
  const stored = guides(context).get(id);
  // Read from the stored guide before anything changes: it decides below whether the old
  // identifier is kept and whether the old bar code is cleared.
  const isLapsed = lapsedGuide(stored);
  if (!openGuide(stored.situacao) && !isLapsed) return stored;
  demandNotes(context, stored);
  // The total must be computed before faultsOf checks it, and a payment date in the past is moved
  // to today before it enters the XML.
  const guide = payable(completed(stored));
  demandNone(faultsOf(guide));
  // A corrected guide needs a new idempotency key.
  const ready: GnreJson = {
    ...guide,
    ambiente: 2,
    envio: (guide.envio ?? 0) + 1,
    identificadorGuia: (!isLapsed && guide.identificadorGuia) || String(Date.now()).slice(-10),
    // Remove the bar code of an expired guide, which banks no longer accept.
    ...(isLapsed && { linhaDigitavel: "", codigoBarras: "", nossoNumero: "", pdfLink: "" }),
    situacao: "SITUACAO_PROCESSANDO",
    situacaoProcessamento: `${PROCESSING.code} ${PROCESSING.text}`,
    tempoEstimadoProc: ESTIMATE,
    rejeicoes: [],
  };
  // The XML is built from ready and not from guide, because it contains the identifier set above.
  // Text and situation are stored in one update, so a guide marked as processing has the XML to
  // send.
  return keepGuide(context, { ...ready, xmlEnvio: guideXml(ready) });
}

/**
 * The situation drives the cycle: start sets SITUACAO_PROCESSANDO, isPending recognizes it, and
 * settle ends it as SITUACAO_EMITIDA or SITUACAO_REJEITADA. If the portal never saw the request,
 * withoutAnswer returns the guide to SITUACAO_DIGITADA.
 */
const dispatch = defineDispatch<GnreJson, PortalRequest, PortalAnswer>({
  name: "gateway.Transport.gnre",
  counterpart: () => gnrePortal,
  find: (context, id) => guides(context).get(id),
  isPending: ({ situacao }) => situacao === "SITUACAO_PROCESSANDO",
  start,
  // Only start raises envio, so asking again about one attempt keeps the key, for example "abc 1",
  // while a corrected guide is sent as "abc 2".
  idempotencyKeyOf: ({ id, envio }) => `${id} ${envio}`,
  // Sends the stored text instead of building it again, so a repeat under the same key has the
  // same content even if the code or the clock would now give another one.
  requestOf: (_context, { xmlEnvio = "" }) => ({ kind: "guide", xml: xmlEnvio }),
  settle(context, guide, { answer, refused }) {
    // A refusal has no receipt or XML to keep. Its code and text become both the status line and
    // the only rejection, so messageOf can show it like a rejection by content.
    if (refused)
      return keepGuide(context, {
        ...guide,
        situacao: "SITUACAO_REJEITADA",
        situacaoProcessamento: `${refused.code} ${refused.text}`,
        rejeicoes: [{ codigo: refused.code, descricao: refused.text }],
      });
    const { situacao, texto, recibo, rejeicoes = [], codigoBarras, linhaDigitavel, nossoNumero, xml } = answer;
    // Receipt, returned XML and rejections are kept for both outcomes. On success rejeicoes falls
    // back to an empty list.
    const told = {
      ...guide,
      numeroRecibo: recibo,
      situacaoProcessamento: `${situacao} ${texto}`,
      xmlRetorno: xml,
      rejeicoes,
    };
    // Any code other than "402" counts as a rejection, so an unexpected one cannot mark a guide as
    // issued.
    if (situacao !== "402")
      return keepGuide(context, { ...told, situacao: "SITUACAO_REJEITADA", situacaoGuia: "Invalidada pelo Portal" });
    // The issue date is the time in the portal's answer and not the time of settling, which may be
    // later if the answer was fetched afterwards.
    return keepGuide(context, {
      ...told,
      situacao: "SITUACAO_EMITIDA",
      situacaoGuia: "Processada com sucesso",
      codigoBarras,
      linhaDigitavel,
      nossoNumero,
      dataEmissao: answer.at,
      pdfLink: pdfAddress(context, guide.id!),
    });
  },
  // Only a request that the portal has not seen may be opened for editing again. Otherwise the
  // guide stays in processing, because it may have been issued there and a second sending could
  // create another one.
  withoutAnswer: (context, guide, isUnseen) =>
    isUnseen ? keepGuide(context, { ...guide, situacao: "SITUACAO_DIGITADA", situacaoProcessamento: "" }) : guide,
  tellLate: (context, guide, userId) =>
    tellLate(context, userId, {
      label: `GNRE: ${labelOf(guide)}`,
      page: `/gnre?id=${guide.id}`,
      refusal: guide.situacao === "SITUACAO_REJEITADA" ? messageOf(guide) : "",
    }),
});

export const { followUp, settleAll: settleGuides } = dispatch;
/**
 * Settles the guide with the decision of judgeGuide and returns it directly, without a promise to
 * wait for.
 */
export const issueSampleGuide = (context: Context, id: string): GnreJson =>
  dispatch.issueAtOnce(context, id, judgeGuide);

/** Issues the guide at the portal. A rejection is stored in the guide, and not thrown. */
export async function issueGuide(context: Context, id: string): Promise<GnreJson> {
  const guide = await dispatch.issue(context, id);
  // The attempt had already been stored as processing, so finding the guide as typed here means
  // that withoutAnswer put it back. A guide still in processing is no error and is returned.
  if (guide.situacao === "SITUACAO_DIGITADA")
    throw invalid("O Portal GNRE está fora do ar. A guia não foi enviada: tente de novo em alguns minutos.");
  return guide;
}

/**
 * Gives each rejection its own line, as "code: text" or only the text, since faults found by the
 * portal's checks have no codigo. The general sentence covers an empty list.
 */
export function messageOf(guide: GnreJson): string {
  if (guide.situacao === "SITUACAO_PROCESSANDO")
    return "O Portal GNRE ainda está processando a guia. O sistema consulta sozinho, e ela não é emitida duas vezes.";
  if (guide.situacao === "SITUACAO_REJEITADA")
    return (
      (guide.rejeicoes ?? [])
        .map(({ codigo, descricao }) => [codigo, descricao].filter(Boolean).join(": "))
        .join("\n") || "O Portal GNRE rejeitou a guia."
    );
  if (guide.situacao === "SITUACAO_EMITIDA")
    return `Guia emitida para ${guide.ufFavorecida}. A linha digitável e o código de barras já podem ser usados no pagamento.`;
  return "A guia ainda não foi enviada ao portal.";
}

export const documentText = (value?: string): string => formatDocument(onlyCpfCnpj(value));
