/** Notes of services for other areas. All changes of notes are calculated and stored here. */
import {
  NfseSchema,
  type EventoJson,
  type Nfse_RejeicaoJson as RejeicaoJson,
  type NfseJson,
  type ServicoItemJson,
  type TipoOperacaoRejeicaoJson,
  type TomadorJson,
} from "#schema/nfse/nfse_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import { partyOf } from "../../../../src/modules/people/shared/party.ts";
import { isMei, regimeApuracaoOf, regimeOnNote } from "../../../../src/modules/nfse/shared/rules.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { situationLabel } from "../../../../src/modules/nfse/shared/situations.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId, type Records } from "../../../core/records.ts";
import { issuerOf } from "../../nfe/shared/issuer.ts";
import { regimeIn } from "../../nfe/shared/pastRegime.ts";
import { putRight } from "../../people/shared/corrections.ts";
import { formerAddress } from "../../people/shared/formerAddress.ts";
import { tellMoved, tellXmls } from "../../tax/shared/changedBooks.ts";
import { withTaxes } from "../taxes.ts";
import { serviceCodeOf, serviceCodeTable } from "./codes.ts";

export const notes = (context: Context): Records<typeof NfseSchema> => context.records(NfseSchema);

/** States in which a note can still be changed, because the city hall has not accepted it. */
const open = new Set<string>(["SITUACAO_DIGITADA", "SITUACAO_INCONSISTENTE", "SITUACAO_REJEITADA"]);
export const mayChange = ({ situacao }: NfseJson): boolean => open.has(situacao ?? "");

export const labelOf = ({ numero }: NfseJson): string => `NFS-e${numero ? ` ${numero}` : ""}`;

export function demandOpen(note: NfseJson): void {
  if (!mayChange(note))
    throw invalid(`A ${labelOf(note)} está ${situationLabel(note.situacao)} e não pode mais ser alterada.`);
}

/** Fills in codes that depend on the service code. Typed ones stay, unless they belong to another code. */
function coded(context: Context, item: ServicoItemJson): ServicoItemJson {
  const codigoNbs = onlyNumber(item.codigoNbs);
  const table = serviceCodeTable(context);
  const row = item.codigoTributacaoNacional
    ? table.find(item.codigoTributacaoNacional)
    : serviceCodeOf(context, {
        codigoServicoId: item.codigoServicoId,
        codigoServicoCodigo: item.codigoServico,
        cnaeCodigo: item.cnae,
      });
  if (!row) return { ...item, codigoNbs };
  return {
    ...item,
    codigoServicoId: row.id,
    codigoServico: item.codigoServico || row.codigo,
    descricaoServico: item.descricaoServico || row.nome,
    codigoTributacaoNacional: item.codigoTributacaoNacional || row.codigoNacional,
    codigoTributacaoMunicipal: item.codigoTributacaoMunicipal || row.codigoTributacaoMunicipal,
    codigoNbs: codigoNbs || onlyNumber(row.nbs?.codigo),
  };
}

/** Converts a service of the register into a line, with its own codes or the company's default ones. */
export function completed(context: Context, item: ServicoItemJson): ServicoItemJson {
  const service = item.servicoId ? context.records(ServicoSchema).find(item.servicoId) : undefined;
  const usual = issuerOf(context).config.dfe?.nfseConfig?.servicoPadrao;
  const own = service?.tributacao;
  // A code that names no service may have been corrected in the register since.
  const isCoded = Boolean(coded(context, item).codigoTributacaoNacional);
  const registered = [own, usual].find((one) => one?.codigoServicoCodigo) ?? (item.codigoServico ? undefined : own);
  const source = isCoded ? undefined : registered;
  const isOfCode = (code?: string) => !code || onlyNumber(code) === onlyNumber(item.codigoServico);
  const known = [own, usual].find((one) => one?.codigoNbs && isOfCode(one.codigoServicoCodigo));
  return coded(context, {
    ...item,
    id: item.id || newId(),
    codigoNbs: item.codigoNbs || known?.codigoNbs,
    servicoNome: item.servicoNome || service?.nome,
    un: item.un || service?.un,
    ...(source && {
      codigoServicoId: source.codigoServicoId,
      codigoServico: onlyNumber(source.codigoServicoCodigo),
      descricaoServico: source.codigoServicoNome,
      cnae: item.cnae || onlyNumber(source.cnaeCodigo),
      codigoNbs: item.codigoNbs || source.codigoNbs,
    }),
  });
}

export const computed = (context: Context, note: NfseJson): NfseJson =>
  withTaxes(context, { ...note, servicos: note.servicos?.map((item) => coded(context, item)) }, issuerOf(context));

/** Month and category in which the note is filed: that of the work, whose taxes it bears, also if it is issued or replaced later. */
const filedIn = ({ situacao, dataCompetencia }: NfseJson): string[] =>
  situacao && /^SITUACAO_(AUTORIZADA|CANCELADA|SUBSTITUIDA)$/.test(situacao) && dataCompetencia
    ? [dayOf(dataCompetencia).slice(0, 7), situacao]
    : [];

/** Tells the accountant about changes in a month that he has received already. */
export function tellAccountant(context: Context, before: NfseJson, note: NfseJson): void {
  tellMoved(filedIn(before), filedIn(note), (month) => tellXmls(context, month));
}

/** Stores a note. Only steps that users look up later create a version, not changes of single items. */
export function keepNote(context: Context, note: NfseJson, { version = false } = {}): NfseJson {
  const before = version ? notes(context).get(note.id!) : note;
  const kept = notes(context).update(note.id!, note, { version });
  if (version) tellAccountant(context, before, kept);
  return kept;
}

/** Changes a note that can still be changed, recalculates and stores it. */
export const changeNote = (context: Context, id: string | undefined, change: (note: NfseJson) => NfseJson): NfseJson =>
  context.transaction(() => {
    const note = notes(context).get(id ?? "");
    demandOpen(note);
    return keepNote(context, computed(context, change(note)));
  });

export const noteEvent = (
  context: Context,
  tipo: EventoJson["tipo"],
  destinatario = "",
  descricao = "",
): EventoJson => ({
  id: newId(),
  tipo,
  destinatario,
  descricao,
  dataHora: new Date().toISOString(),
  userName: context.caller.user?.name ?? "Sistema",
});

export const rejection = (
  codigo: string,
  mensagem: string,
  operacao: TipoOperacaoRejeicaoJson = "TIPO_OPERACAO_REJEICAO_EMISSAO",
  correcao = "",
): RejeicaoJson => ({
  id: newId(),
  dataHora: new Date().toISOString(),
  codigo,
  mensagem,
  correcao,
  operacao,
});

/** Members that users can edit. */
const typed = [
  "naturezaOperacao",
  "incentivoCultural",
  "numeroNotaSubstituta",
  "optanteSimplesNacional",
  "regimeEspecial",
  "regApTribSn",
  "aliquotaSimplesNacional",
  "descontoCondicional",
  "descontoGeral",
  "obs",
  "semTomador",
  "subempreitada",
  "comprovacaoMaterial",
  "ibsCbsHabilitado",
  "serie",
  "tomador",
  "intermediario",
  "localPrestacao",
  "impostos",
  "construcaoCivil",
  "dataCompetencia",
  "tributacaoMunicipal",
  "pisCofins",
  "deducoes",
  "totalTributos",
  "informacoesComplementares",
  "atividadeEvento",
  "exploracaoRodoviaria",
  "ibscbs",
] as const satisfies (keyof NfseJson)[];

export const headerOf = (note: NfseJson): NfseJson =>
  Object.fromEntries(typed.flatMap((name) => (note[name] === undefined ? [] : [[name, note[name]]])));

/** Replaces the whole header; members that were not sent are cleared. */
export const withHeader = (note: NfseJson, sent: NfseJson): NfseJson => {
  const next = { ...note, ...Object.fromEntries(typed.map((name) => [name, sent[name]])) };
  // A note with a number keeps its series.
  return {
    ...next,
    dataCompetencia: next.dataCompetencia || note.dataCompetencia,
    serie: note.rps?.numeroRps ? note.serie : next.serie || note.serie,
  };
};

/** Converts a person into the customer of a note; missing data are cleared. */
export function customerOf(person: PersonJson): TomadorJson {
  const party = partyOf(person);
  return {
    id: party.id,
    nome: party.nome.slice(0, 150),
    cpfCnpj: party.cpfCnpj,
    im: person.inscricaoMunicipal ?? "",
    ie: party.ie,
    email: party.email,
    fone: party.telefone,
    codigoPais: "1058",
    endereco: {
      cep: party.endCep,
      logradouro: party.endEndereco,
      numero: party.endNumero,
      bairro: party.endBairro.slice(0, 60),
      municipio: party.endCidade,
      codigoMunicipio: party.endCidadeCodigo,
      uf: party.endUf,
    },
  };
}

/** Updates the customer from the register; data typed for this note stay. */
export function completedCustomer(context: Context, { tomador: copied = {} }: NfseJson): TomadorJson {
  const person = copied.id ? context.records(PersonSchema).find(copied.id) : undefined;
  if (!person) return copied;
  const tomador = putRight(context, copied.id, copied);
  const known = customerOf(person);
  const filled = <T extends object>(own: T, other: T): T =>
    ({ ...other, ...Object.fromEntries(Object.entries(own).filter(([, value]) => value)) }) as T;
  const hasMoved = Boolean(tomador.endereco && formerAddress(context, person, tomador.endereco));
  const isHisAddress = !tomador.endereco?.logradouro || tomador.endereco.logradouro === known.endereco?.logradouro;
  return {
    ...filled(tomador, known),
    endereco: hasMoved
      ? known.endereco
      : isHisAddress
        ? filled(tomador.endereco ?? {}, known.endereco ?? {})
        : tomador.endereco,
  };
}

/** What a note says of the company's tax regime. */
function termsOf(context: Context, regime: string): NfseJson {
  const settings = issuerOf(context).config.dfe?.nfseConfig;
  const isSimples = regime === "SIMPLES";
  return {
    optanteSimplesNacional: isSimples,
    ...(isSimples && {
      regApTribSn: regimeApuracaoOf(settings?.regApTribSn),
      aliquotaSimplesNacional: settings?.aliquotaSimplesNacional ?? 0,
    }),
    ...(regime === "INDIVIDUAL" && { regimeEspecial: "REGIME_ESPECIAL_MEI" }),
  };
}

const monthOf = ({ dataCompetencia }: NfseJson): string => dayOf(dataCompetencia || new Date()).slice(0, 7);

/** The regime under which the company serves in the note's month. */
export function regimeFor(context: Context, note: NfseJson): string {
  const month = monthOf(note);
  return month < today().slice(0, 7) ? regimeIn(context, month) : issuerOf(context).regime;
}

/**
 * Work of an earlier month is taxed under the regime that the company had then. `shown` is the note before it was given its month; whoever types
 * another regime means it.
 */
export function inRegimeOfMonth(context: Context, note: NfseJson, shown: NfseJson): NfseJson {
  if (monthOf(note) === monthOf(shown) || regimeOnNote(note) !== regimeOnNote(shown)) return note;
  const regime = regimeFor(context, note);
  if (regime === regimeOnNote(note)) return note;
  return {
    ...note,
    regApTribSn: undefined,
    aliquotaSimplesNacional: undefined,
    regimeEspecial: isMei(note) ? undefined : note.regimeEspecial,
    // Compulsory in the normal regime, and a choice in the others.
    ibsCbsHabilitado: undefined,
    ...termsOf(context, regime),
  };
}

/** Default values of a new note. */
function usual(context: Context): NfseJson {
  const { regime, config } = issuerOf(context);
  return {
    naturezaOperacao: "NATUREZA_OPERACAO_TRIBUTACAO_NO_MUNICIPIO",
    ...termsOf(context, regime),
    serie: String(config.dfe?.nfseConfig?.seriePadrao || 1),
    dataCompetencia: new Date().toISOString(),
  };
}

/**
 * Creates a note that can be changed and issued like a typed one. `origens` names its sources; services need service or name, quantity and price.
 * A replacement starts from the replaced note, not from the company's current settings.
 */
export function makeNote(context: Context, draft: NfseJson, replaced?: NfseJson): NfseJson {
  // Whether a value is unset; "no" and 0 are choices.
  const isOpen = (value: unknown) => value === "" || value === null || /_NAO_ESPECIFICAD[AO]$/.test(String(value));
  const sent = headerOf(draft);
  const given = Object.fromEntries(Object.entries(sent).filter(([, value]) => !isOpen(value)));
  const shown = usual(context);
  const { regApTribSn, aliquotaSimplesNacional, ...terms } = shown;
  const ofSimples = (given.optanteSimplesNacional ?? terms.optanteSimplesNacional) && {
    regApTribSn,
    aliquotaSimplesNacional,
  };
  const header = replaced
    ? withHeader({ serie: terms.serie, ...headerOf(replaced) }, { ...headerOf(replaced), ...sent })
    : inRegimeOfMonth(context, { ...terms, ...ofSimples, ...given }, shown);
  const note: NfseJson = {
    ...header,
    situacao: "SITUACAO_DIGITADA",
    ambiente: "AMBIENTE_HOMOLOGACAO",
    origens: draft.origens,
    notaSubstituta: draft.notaSubstituta,
    servicos: (draft.servicos ?? []).map((item) => completed(context, item)),
  };
  return notes(context).create(computed(context, note));
}
