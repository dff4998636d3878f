/** Bills of lading: all changes are calculated and stored here. */
import {
  CteSchema,
  type ComponenteVprestJson,
  type CteJson,
  type ParteJson,
  type TomadorJson,
} from "#schema/cte/cte_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, percentOf, sum, toCents } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { partyOf } from "../../../src/modules/people/shared/party.ts";
import {
  COMPLEMENT,
  componentName,
  normalizaTipoComponente,
  openLading,
  STATE,
  stateOf,
  SUBSTITUTE,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { pick } from "../../core/pick.ts";
import { newId, type Records } from "../../core/records.ts";
import { issuerOf, type Issuer } from "../nfe/shared/issuer.ts";
import { tellMonth, tellMoved } from "../tax/shared/changedBooks.ts";
import { partyOfTaker } from "./ladingDocument.ts";

export const ladings = (context: Context): Records<typeof CteSchema> => context.records(CteSchema);

export const labelOf = ({ numero }: CteJson): string => `CT-e${numero ? ` ${numero}` : ""}`;
const stateLabel = ({ situacao }: CteJson): string => (stateOf(situacao)?.label ?? "").toUpperCase();

export function demandOpen(cte: CteJson): void {
  if (!openLading(cte.situacao))
    throw invalid(`O ${labelOf(cte)} está ${stateLabel(cte)} e não pode mais ser alterado.`);
}

export function demandAuthorised(cte: CteJson, verb: string): void {
  if (cte.situacao !== STATE.authorised)
    throw invalid(`O ${labelOf(cte)} está ${stateLabel(cte)}. Só um CT-e AUTORIZADO pode ser ${verb}.`);
}

/** Members that users can edit. Lists have their own calls; all others are set by the gateway or the authority. */
const typed = [
  "ambiente",
  "serie",
  "valorPrestacao",
  "operacao",
  "cfop",
  "naturezaOperacao",
  "tipoCte",
  "tipoServico",
  "modal",
  "cteGlobalizado",
  "municipioInicioCodigo",
  "municipioInicioNome",
  "ufInicio",
  "municipioFimCodigo",
  "municipioFimNome",
  "ufFim",
  "valorReceber",
  "valorPedagio",
  "valorTributos",
  "produtoPredominante",
  "produtoPredominanteId",
  "valorCarga",
  "pesoTotal",
  "quantidadeCarga",
  "observacao",
  "rntrc",
  "icmsCst",
  "icmsPIcms",
  "icmsPRedBc",
  "tomador",
  "remetente",
  "destinatario",
  "expedidor",
  "recebedor",
] as const satisfies (keyof CteJson)[];

export const headerOf = (cte: CteJson): CteJson =>
  Object.fromEntries(typed.flatMap((name) => (cte[name] === undefined ? [] : [[name, cte[name]]])));

const TOLL = 3;
const isToll = ({ tipo }: ComponenteVprestJson): boolean => normalizaTipoComponente(tipo) === TOLL;
const untaxed = ["40", "41", "51"];

/** Turns a registered person into a party of a transport. */
export function partyFrom(person: PersonJson): ParteJson {
  const party = partyOf(person);
  return {
    id: party.id,
    nome: party.nome,
    documento: party.cpfCnpj,
    ie: party.ie,
    fone: party.telefone,
    email: party.email,
    endereco: party.endEndereco,
    numero: party.endNumero,
    bairro: party.endBairro,
    cidade: party.endCidade,
    cidadeCodigo: Number(party.endCidadeCodigo) || 0,
    uf: party.endUf,
    cep: party.endCep,
  };
}

/** The payer if he is neither sender nor receiver, with his address from the register. */
export function outsiderOf(context: Context, cte: CteJson): ParteJson | undefined {
  const person = partyOfTaker(cte) || !cte.tomador?.id ? undefined : context.records(PersonSchema).find(cte.tomador.id);
  return (
    person && {
      ...partyFrom(person),
      ...Object.fromEntries(Object.entries(cte.tomador ?? {}).filter(([name, value]) => value && name !== "servico")),
    }
  );
}

/** The payer with his name, which lists and print show; mostly one of the parties. */
export function takerOf(cte: CteJson): TomadorJson {
  const { servico = "TOMADOR_SERVICO_REMETENTE", ...own } = cte.tomador ?? {};
  const party = partyOfTaker(cte);
  return party
    ? { servico, id: party.id, nome: party.nome, documento: party.documento, ie: party.ie }
    : { servico, ...own };
}

const FREIGHT = "TIPO_COMPONENTE_VPREST_FRETE_VALOR";
const isFreight = ({ tipo }: ComponenteVprestJson) => [1, 2].includes(normalizaTipoComponente(tipo));

/** The price is the sum of its components: where the first one, such as a toll, is no freight, the price that was typed joins it. */
function withTypedFreight(cte: CteJson, before: CteJson): ComponenteVprestJson[] {
  const components = cte.componentesPrestacao ?? [];
  const typed = Number(before.valorPrestacao ?? 0);
  if (!components.length || before.componentesPrestacao?.length || !typed || components.some(isFreight))
    return components;
  return [{ id: newId(), tipo: FREIGHT, nome: componentName(FREIGHT), valor: typed }, ...components];
}

/** Calculates price and tax from the components. Companies of the Simples pay no ICMS here. */
export function computed(cte: CteJson, { regime }: Pick<Issuer, "regime">, before: CteJson = {}): CteJson {
  const components = withTypedFreight(cte, before);
  const valorPrestacao = components.length
    ? sum(components.map(({ valor }) => valor))
    : Number(cte.valorPrestacao ?? 0);
  const tolls = components.filter(isToll);
  // Whether there was a toll before: if its component was removed, the toll is removed too.
  const hadTolls = before.componentesPrestacao?.some(isToll);
  // Keep an amount to be received that the user has typed himself.
  const isUsual = !Number(cte.valorReceber) || toCents(cte.valorReceber) === toCents(before.valorPrestacao);
  const isTaxed = regime === "NORMAL" && !untaxed.includes(cte.icmsCst ?? "");
  const base = isTaxed ? toCents(valorPrestacao) - percentOf(toCents(valorPrestacao), cte.icmsPRedBc) : 0;
  return {
    ...cte,
    componentesPrestacao: components,
    valorPrestacao,
    tomador: takerOf(cte),
    valorReceber: isUsual ? valorPrestacao : cte.valorReceber,
    valorPedagio: tolls.length || hadTolls ? sum(tolls.map(({ valor }) => valor)) : cte.valorPedagio,
    icmsVBc: fromCents(base),
    icmsVIcms: fromCents(percentOf(base, cte.icmsPIcms)),
  };
}

const parties = ["remetente", "destinatario", "expedidor", "recebedor", "tomador"] as const;

/** A complement adds to the price of another one, and has its parties unless some were typed. */
function withOriginalParties(context: Context, cte: CteJson): CteJson {
  if (cte.tipoCte !== COMPLEMENT || cte.remetente?.nome || cte.destinatario?.nome || cte.tomador?.nome) return cte;
  const chave = cte.documentosReferenciados?.find(({ modelo }) => modelo === noteKinds.cte.model)?.chave;
  const original = chave ? ladings(context).first({ match: { chave } }) : undefined;
  return original ? { ...cte, ...pick(original, parties) } : cte;
}

/** Calculates the freight by the company's tax regime. */
export const presentLading = (context: Context, cte: CteJson, before?: CteJson): CteJson =>
  computed(withOriginalParties(context, cte), issuerOf(context), before);

/** Bills of lading that replace those of the given keys, or add to their price. */
export const successorsOf = (
  context: Context,
  keys: readonly string[],
  tipoCte = [COMPLEMENT, SUBSTITUTE],
): CteJson[] =>
  keys.length
    ? ladings(context).list({
        match: { tipoCte, situacao: [STATE.authorised, STATE.pending], "documentosReferenciados[*].chave": [...keys] },
      })
    : [];

/** Adds the number of the successor to those that were replaced, whose price no longer counts. */
export function withSuccessors(context: Context, list: readonly CteJson[]): CteJson[] {
  const keys = list.flatMap(({ chave, situacao }) => (chave && situacao === STATE.authorised ? chave : []));
  const successors = successorsOf(context, keys, [SUBSTITUTE]);
  return list.map((cte) => {
    const successor = successors.find(({ documentosReferenciados = [] }) =>
      documentosReferenciados.some(({ chave }) => chave === cte.chave),
    );
    return successor ? { ...cte, substituidoPor: successor.numero } : cte;
  });
}

/** Refuses a freight whose notes another one carries already, such as one that a colleague has typed, or that waited for the authority. */
export function demandNoTwin(context: Context, { id, tipoCte, documentosReferenciados = [] }: CteJson): void {
  const keys = documentosReferenciados.flatMap(({ chave, modelo }) => (modelo === noteKinds.nfe.model ? chave! : []));
  if (!keys.length || tipoCte === COMPLEMENT || tipoCte === SUBSTITUTE) return;
  const carried = ladings(context).list({
    match: { situacao: [STATE.authorised, STATE.pending], "documentosReferenciados[*].chave": keys },
  });
  const twin = withSuccessors(context, carried).find(
    (other) => other.id !== id && other.tipoCte !== COMPLEMENT && !other.substituidoPor,
  );
  if (!twin) return;
  const note = Number(
    keys.find((key) => twin.documentosReferenciados!.some(({ chave }) => chave === key))!.slice(25, 34),
  );
  const price = formataDinheiro(twin.valorPrestacao);
  throw new Refusal(
    409,
    "NOTA_IGUAL",
    `O ${labelOf(twin)}, de ${price} para ${twin.tomador?.nome}, já leva a NF-e ${note}. Emitir mais um?`,
  );
}

/** Month and state in which the freight is booked. */
const bookedIn = ({ situacao, dataEmissao }: CteJson): string[] =>
  (situacao === STATE.authorised || situacao === STATE.cancelled) && dataEmissao
    ? [dayOf(dataEmissao).slice(0, 7), String(situacao)]
    : [];

/** What changes a month that the accountant has already is told. */
export const tellBooked = (context: Context, before: CteJson, kept: CteJson): void =>
  tellMoved(bookedIn(before), bookedIn(kept), (month) => tellMonth(context, month));

export function keepLading(context: Context, cte: CteJson, { version = false } = {}): CteJson {
  const before = ladings(context).get(cte.id!);
  const kept = ladings(context).update(cte.id!, cte, { version });
  tellBooked(context, before, kept);
  return kept;
}

/** Changes a bill of lading that was not issued yet, and calculates it again. */
export const changeLading = (
  context: Context,
  id: string | undefined,
  change: (cte: CteJson) => CteJson,
  version = false,
): CteJson =>
  context.transaction(() => {
    const stored = ladings(context).get(id ?? "");
    demandOpen(stored);
    return keepLading(context, { ...presentLading(context, change(stored), stored), id: stored.id }, { version });
  });

/** The price component with its name; only "Outros" has a free one. */
export function componentOf(component: ComponenteVprestJson): ComponenteVprestJson {
  if (!normalizaTipoComponente(component.tipo)) throw invalid("Escolha o tipo do componente.", "componente.tipo");
  const nome = componentName(component.tipo, component.nome?.trim());
  if (!nome) throw invalid("Informe o nome do componente.", "componente.nome");
  return { ...component, nome };
}

/** A referenced document; only the digits of its key are stored, so that it can be found. */
export function referenceOf(chave = ""): { chave: string; modelo: string } {
  const key = cleanKey(chave);
  if (!key) throw invalid("Informe a chave do documento.", "documento.chave");
  if (key.length !== 44)
    throw invalid("A chave de acesso tem 44 dígitos. Confira o que foi digitado.", "documento.chave");
  return { chave: key, modelo: key.slice(20, 22) };
}

export function makeLading(context: Context, draft: CteJson): CteJson {
  const documentosReferenciados = (draft.documentosReferenciados ?? []).map((document) => ({
    ...document,
    ...referenceOf(document.chave),
    id: newId(),
  }));
  const componentesPrestacao = (draft.componentesPrestacao ?? []).map((component) => ({
    ...componentOf(component),
    id: newId(),
  }));
  // Take the carrier's registration (RNTRC) from the last transport.
  const rntrc =
    draft.rntrc || ladings(context).first({ orderBy: [{ fieldName: "createdAt", direction: "DESC" }] })?.rntrc;
  const cte: CteJson = {
    ...headerOf(draft),
    rntrc,
    serie: Number(draft.serie) || 1,
    situacao: STATE.typed,
    documentosReferenciados,
    componentesPrestacao,
  };
  return ladings(context).create(presentLading(context, cte));
}
