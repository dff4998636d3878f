/** What would make the authority refuse a manifest, named before it goes out. Reads the record only; for client and gateway. */
import type { MdfeJson, ProprietarioJson } from "#schema/mdfe/mdfe_pb.js";
import { isValidAccessKey } from "../../../core/brazil/accessKey.ts";
import { registrationFault } from "../../../core/brazil/stateRegistration.ts";
import { UtilsMixing } from "../../../core/format/options.ts";
import { isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";
import { cleanKey } from "../../nfe/shared/accessKey.ts";
import { MOST_TRAILERS, OTHER_COMPONENT, TRACTOR } from "./manifestCodes.ts";

/**
 * The part of the form that an issue belongs to. Two sections can be filled by one check:
 * `validaIdentificacao` reports to "carga" too, and `validaRodoviario` to "reboques".
 */
export type Section =
  | "identificacao"
  | "carga"
  | "rodoviario"
  | "reboques"
  | "condutores"
  | "carregamentos"
  | "descarregamentos"
  | "percursos"
  | "pagamento"
  | "seguro";
export interface Issue {
  text: string;
  section: Section;
  /** The field that it is about, as the form marks it; missing: the section's first empty one. */
  field?: string;
}
/**
 * How a check hands on what it finds. Calling it does not stop the check, so one pass gathers many
 * faults; a check that must stop returns by itself.
 */
type Report = (text: string, section: Section, field?: string) => void;

const states = new Set(UtilsMixing.stateBr.map(({ value }) => value));
const isUf = (uf?: string | null): boolean => states.has(uf ?? "");
/**
 * For values that are codes or texts. The string "0" counts as given, which matters for
 * `formaPagamento`, where "0" is a real choice; the number 0 does not.
 */
const isGiven = (value: unknown): boolean => Boolean(value);
/** 0 where nothing stands there. */
const asNumber = (value: unknown): number => Number(value ?? 0);
/**
 * For amounts that must be more than nothing: absent, "", 0 and text that is no number (NaN) all
 * count as missing.
 */
const isMissing = (value: unknown): boolean => !asNumber(value);
/**
 * An absent value is read as 0 and passes, so a required field needs `isMissing` as well. 1.5 and
 * text that is no number fail.
 */
const isWholeUpTo = (value: unknown, most: number): boolean =>
  Number.isInteger(asNumber(value)) && asNumber(value) <= most;

/**
 * Values of `tipoTransportador`, to be compared as numbers: 2 is TAC, 1 and 3 are ETC and CTC.
 * Type 0, not informed, is in neither group, so no rule on CPF or CNPJ by type applies to it.
 */
const TAC = 2;
const COMPANIES = [1, 3];
/** Kinds of issuer that carry for others, and need insurance. */
const CARRIERS = [1, 3];

/**
 * Document models as they stand inside an access key; strings, because they are compared with a
 * slice of the key.
 */
const NFE_MODELS = ["55"];
const CTE_MODELS = ["57", "67"];

export function validaIdentificacao(mdfe: MdfeJson, report: Report): void {
  const serie = asNumber(mdfe.serie);
  // Written as a negated range so that NaN is refused too: `serie < 1 || serie > 999` would let it
  // through. An absent series is 0 and is reported.
  if (!(serie >= 1 && serie <= 999)) report("Série do manifesto precisa ser de 1 a 999", "identificacao", "serie");
  if (!isGiven(mdfe.tipoEmitente)) report("Tipo de emitente não informado", "identificacao", "tipoEmitente");
  if (!isGiven(mdfe.modalidade)) report("Modalidade do transporte não informada", "identificacao");
  if (!isUf(mdfe.ufCarregamento)) report("UF de origem não informada", "identificacao", "ufCarregamento");
  if (!isUf(mdfe.ufDescarregamento))
    report("UF de descarregamento não informada", "identificacao", "ufDescarregamento");
  if (!isGiven(mdfe.codigoUnidade)) report("Unidade de peso (KG ou TON) não informada", "carga", "codigoUnidade");
  if (isMissing(mdfe.valorCarga)) report("Valor total da mercadoria não informado", "carga", "valorCarga");
}

/**
 * What the tractor and a trailer have in common. Trailers use the same `tracao` names, so one
 * check serves both; the figures are `unknown` because `asNumber` converts them first.
 */
interface Vehicle {
  tracaoPlaca?: string;
  tracaoTara?: unknown;
  tracaoCapacidadeKg?: unknown;
  tracaoCapacidadeM3?: unknown;
  tracaoTipoCarroceria?: string;
}

/** Names of fields as the form marks them; those of a trailer hold its index. */
const own = (name: string): string => name;
/**
 * Makes the `fieldOf` for one trailer: index 1 turns "tracaoPlaca" into "reboques.1.tracaoPlaca".
 */
const ofTrailer = (index: number) => (name: string) => `reboques.${index}.${name}`;

/**
 * Shared by the tractor and each trailer. `label` goes into the words of the report, `fieldOf`
 * into the name of the field; without it the plain name is used.
 */
export function validaVeiculo(label: string, section: Section, vehicle: Vehicle, report: Report, fieldOf = own): void {
  const plate = String(vehicle.tracaoPlaca ?? "");
  // Upper-cased for the test only, so "abc1d23" passes. "ABC-1234" fails, since the hyphen is no
  // letter or digit and makes 8 characters.
  if (!plate) report(`Placa do ${label} não informada`, section, fieldOf("tracaoPlaca"));
  else if (!/^[A-Z0-9]{7}$/.test(plate.toUpperCase()))
    report(
      `Placa do ${label} ("${plate}") precisa ter 7 caracteres, só letras e números`,
      section,
      fieldOf("tracaoPlaca"),
    );
  if (isMissing(vehicle.tracaoTara)) report(`Tara do ${label} não informada`, section, fieldOf("tracaoTara"));
  else if (!isWholeUpTo(vehicle.tracaoTara, 999_999))
    report(`Tara do ${label} precisa ser um número inteiro de até 6 dígitos`, section, fieldOf("tracaoTara"));
  // Both capacities may stay empty here, unlike the tare. `validaRodoviario` asks for the KG of
  // trailers on its own.
  if (!isWholeUpTo(vehicle.tracaoCapacidadeKg, 999_999))
    report(
      `Capacidade em KG do ${label} precisa ser um número inteiro de até 6 dígitos`,
      section,
      fieldOf("tracaoCapacidadeKg"),
    );
  if (!isWholeUpTo(vehicle.tracaoCapacidadeM3, 999))
    report(
      `Capacidade em M³ do ${label} precisa ser um número inteiro de até 3 dígitos`,
      section,
      fieldOf("tracaoCapacidadeM3"),
    );
  if (!isGiven(vehicle.tracaoTipoCarroceria))
    report(`Tipo de carroceria do ${label} não informado`, section, fieldOf("tracaoTipoCarroceria"));
}

export function validaProprietario(
  label: string,
  section: Section,
  owner: ProprietarioJson,
  carrierType: number,
  report: Report,
  fieldOf = own,
): void {
  // `cnpj` holds either document, and its length tells which: 11 is a CPF, 14 a CNPJ.
  const document = onlyCpfCnpj(owner.cnpj);
  // The owner is optional as a whole. Once the name, the document or the IE is there, the other
  // checks apply.
  if (!owner.nome && !document && !owner.ie) return;
  if (!owner.nome) report(`Nome do proprietário do ${label} não informado`, section, fieldOf("proprietario.nome"));
  // One chain, so the document gets at most one report. With 14 digits, type 2 is told to give a
  // CPF, types 1 and 3 pass, and so does type 0.
  if (document.length !== 11 && document.length !== 14)
    report(`CPF/CNPJ do proprietário do ${label} não informado`, section, fieldOf("proprietario.cnpj"));
  else if (carrierType === TAC && document.length !== 11)
    report(
      `Transportador autônomo (TAC): o proprietário do ${label} precisa ser informado com CPF`,
      section,
      fieldOf("proprietario.cnpj"),
    );
  else if (COMPANIES.includes(carrierType) && document.length !== 14)
    report(
      `Transportador ETC/CTC: o proprietário do ${label} precisa ser informado com CNPJ`,
      section,
      fieldOf("proprietario.cnpj"),
    );
  if (onlyNumber(owner.rntrc).length !== 8)
    report(`RNTRC do proprietário do ${label} precisa ter 8 dígitos`, section, fieldOf("proprietario.rntrc"));
  if (owner.ie && !isUf(owner.uf))
    report(
      `UF do proprietário do ${label} não informada (obrigatória junto com a IE)`,
      section,
      fieldOf("proprietario.uf"),
    );
  // The result is itself the text to show; a falsy one means that there is nothing to report.
  const wrong = registrationFault(`do proprietário do ${label}`, owner.uf, owner.ie);
  if (wrong) report(wrong, section, fieldOf("proprietario.ie"));
}

export function validaRodoviario(mdfe: MdfeJson, report: Report): void {
  // With no road data the checks run on an empty object and report each required field instead of
  // throwing.
  const road = mdfe.rodoviario ?? {};
  const trailers = mdfe.rodoviarioReboques ?? [];
  const carrierType = asNumber(mdfe.tipoTransportador);
  const traction = "veículo de tração";
  validaVeiculo(traction, "rodoviario", road, report);
  if (!isUf(road.tracaoUf)) report("UF do veículo de tração não informada", "rodoviario", "tracaoUf");
  if (!isGiven(road.tracaoTipoRodado))
    report("Tipo de rodado do veículo de tração não informado", "rodoviario", "tracaoTipoRodado");

  // Optional except for a TAC, but 8 digits long whenever it is given. For an owner,
  // `validaProprietario` requires it for every carrier type.
  const rntrc = onlyNumber(road.rntrc);
  if (!rntrc && carrierType === TAC)
    report("RNTRC é obrigatório para transportador autônomo (TAC)", "rodoviario", "rntrc");
  if (rntrc && rntrc.length !== 8) report("RNTRC precisa ter 8 dígitos", "rodoviario", "rntrc");

  const ciot = onlyNumber(road.ciot);
  const maker = onlyCpfCnpj(road.ciotCpfCnpj);
  // The CIOT and the document of its maker go together: filling either makes both required. A CIOT
  // of 12 digits alone gives one report, for the maker.
  if (ciot || maker) {
    if (ciot.length !== 12) report("CIOT precisa ter 12 dígitos", "rodoviario", "ciot");
    if (maker.length !== 11 && maker.length !== 14)
      report("CPF/CNPJ de quem gerou o CIOT não informado", "rodoviario", "ciotCpfCnpj");
  }
  // The tractor keeps its owner in flat fields, a trailer in a nested `proprietario`. Bringing
  // them to one shape lets `validaProprietario` check both.
  const owner = {
    nome: road.tracaoProprietarioNome,
    cnpj: road.tracaoProprietarioCpfCnpj,
    ie: road.tracaoProprietarioIe,
    uf: road.tracaoProprietarioUf,
    rntrc: road.tracaoProprietarioRntrc,
  };
  validaProprietario(traction, "rodoviario", owner, carrierType, report);

  if (road.tracaoTipoRodado === TRACTOR && !trailers.length)
    report("Cavalo mecânico exige ao menos um reboque", "reboques");
  // Too many trailers do not end the check: with 4, the count is reported once and each of the 4
  // is still looked at.
  if (trailers.length > MOST_TRAILERS)
    report(`O MDF-e aceita no máximo ${MOST_TRAILERS} reboques (${trailers.length} informados)`, "reboques");
  for (const [index, trailer] of trailers.entries()) {
    const label = trailer.tracaoPlaca ? `reboque ${trailer.tracaoPlaca}` : "reboque";
    validaVeiculo(label, "reboques", trailer, report, ofTrailer(index));
    // `validaVeiculo` lets an empty capacity pass, as it may for a tractor; for a trailer it is
    // required.
    if (isMissing(trailer.tracaoCapacidadeKg))
      report(`Capacidade em KG do ${label} não informada`, "reboques", ofTrailer(index)("tracaoCapacidadeKg"));
    validaProprietario(label, "reboques", trailer.proprietario ?? {}, carrierType, report, ofTrailer(index));
  }
}

export function validaCondutores({ condutores = [] }: MdfeJson, report: Report): void {
  if (!condutores.length) return report("Nenhum condutor informado", "condutores");
  // Holds valid CPFs only. Two drivers without a CPF are thus each reported as invalid, not as
  // duplicates of each other.
  const known = new Set<string>();
  for (const { nome, cpf } of condutores) {
    const digits = onlyNumber(cpf);
    if (!nome) report("Condutor sem nome", "condutores");
    if (!isValidCpf(digits)) report(`CPF do condutor ${nome ? `${nome} ` : ""}é inválido`, "condutores");
    else if (known.has(digits)) report(`Condutor com CPF ${digits} informado mais de uma vez`, "condutores");
    else known.add(digits);
  }
}

interface Place {
  uf?: string;
  municipio?: string;
}

/** Says whether a place is whole and stands there once. */
function placeChecker(name: string, section: Section, report: Report): (place: Place) => void {
  // Lives as long as the returned function, so a list needs one checker for all its places. A new
  // one for each place would find no duplicates.
  const known = new Set<string>();
  return ({ uf, municipio }) => {
    // The state is part of the key because towns in different states can share a name. Incomplete
    // places are never remembered, so they cannot count as duplicates.
    const place = `${municipio}/${uf}`;
    if (!isUf(uf) || !municipio) report(`${name} sem UF ou município`, section);
    else if (known.has(place)) report(`${name} em ${place} está duplicado`, section);
    else known.add(place);
  };
}

export function validaCarregamentos({ carregamentos = [] }: MdfeJson, report: Report): void {
  if (!carregamentos.length) return report("Nenhum local de carregamento informado", "carregamentos");
  carregamentos.forEach(placeChecker("Carregamento", "carregamentos", report));
}

interface Linked {
  chave?: string;
  unidadesTransporte?: readonly {
    tipo?: string;
    idUnidade?: string;
    unidadesCarga?: readonly { tipo?: string; idUnidade?: string }[];
  }[];
}

/** The keys linked to one place; one key may stand at two places. */
export function validaDocumentosVinculados(
  kind: string,
  models: readonly string[],
  documents: readonly Linked[],
  report: Report,
): void {
  for (const { chave = "", unidadesTransporte = [] } of documents) {
    // Puts the transport units and the cargo units inside them in one flat list: a unit with 2
    // cargo units gives 3 entries. `some` then keeps it to one report per document, however many
    // units are incomplete.
    const units = unidadesTransporte.flatMap((unit) => [unit, ...(unit.unidadesCarga ?? [])]);
    if (units.some(({ tipo, idUnidade }) => !tipo || !idUnidade?.trim()))
      report(`Unidade de transporte ou de carga da ${kind} ${chave} sem tipo ou identificação`, "descarregamentos");
    // The first fault ends the chain, so a key gets at most one of these reports. The model comes
    // last, as it is cut from fixed positions: 2 digits of state, 4 of year and month and 14 of
    // the issuer come before it, hence `slice(20, 22)`.
    const key = cleanKey(chave);
    if (key.length !== 44) report(`Chave de ${kind} "${chave}" precisa ter 44 caracteres`, "descarregamentos");
    else if (!isValidAccessKey(key))
      report(`Chave de ${kind} ${key} é inválida: confira os números`, "descarregamentos");
    else if (!models.includes(key.slice(20, 22))) report(`A chave ${key} não é de ${kind}`, "descarregamentos");
  }
}

export function validaDescarregamentos({ descarregamentos = [] }: MdfeJson, report: Report): void {
  if (!descarregamentos.length) return report("Nenhum local de descarregamento informado", "descarregamentos");
  // Made once, before the loop, because it remembers the places seen so far.
  const check = placeChecker("Descarregamento", "descarregamentos", report);
  for (const place of descarregamentos) {
    check(place);
    const { nfes = [], ctes = [] } = place;
    // One kind is enough: a place with NF-e and no CT-e passes.
    if (!nfes.length && !ctes.length) {
      report(
        `Nenhuma NF-e ou CT-e vinculada em ${place.municipio || "descarregamento sem município"}`,
        "descarregamentos",
      );
      continue;
    }
    validaDocumentosVinculados("NF-e", NFE_MODELS, nfes, report);
    validaDocumentosVinculados("CT-e", CTE_MODELS, ctes, report);
  }
}

export function validaPercursos({ percursos = [], ufCarregamento, ufDescarregamento }: MdfeJson, report: Report): void {
  // A route is for trips between states, so here its entries are not checked one by one.
  if (percursos.length && ufCarregamento === ufDescarregamento)
    return report("Transporte dentro do mesmo estado não deve informar percurso", "percursos");
  const known = new Set<string>();
  for (const { uf = "" } of percursos) {
    if (!isUf(uf)) report("Percurso com UF inválida", "percursos");
    else if (known.has(uf)) report(`Percurso pela UF ${uf} informado mais de uma vez`, "percursos");
    else known.add(uf);
  }
}

export function validaPagamento({ pagamento = {} }: MdfeJson, report: Report): void {
  const say = (text: string, field?: string) => report(text, "pagamento", field);
  // The name of the payer switches the whole section on; without it the other payment fields are
  // not looked at.
  if (!pagamento?.responsavelPagamentoNome) return;
  const payer = onlyCpfCnpj(pagamento.responsavelPagamentoCpfCnpj);
  if (payer.length !== 11 && payer.length !== 14)
    say("CPF/CNPJ do responsável pelo pagamento não informado", "responsavelPagamentoCpfCnpj");
  if (!isGiven(pagamento.formaPagamento)) say("Forma de pagamento do frete não informada", "formaPagamento");
  if (isMissing(pagamento.valorContrato)) say("Valor total do contrato de frete não informado", "valorContrato");
  const components = pagamento.componentesPagamento ?? [];
  if (!components.length) say("Informe ao menos um componente do pagamento do frete", "componente");
  for (const { tipo, descricaoOutros } of components)
    if (tipo === OTHER_COMPONENT && !descricaoOutros) say('Componente do tipo "Outros" precisa de descrição');
  // "0" is payment at sight, which rules out an advance. An advance of 0 or none passes with
  // either form.
  if (asNumber(pagamento.valorAdiantamento) > 0 && pagamento.formaPagamento === "0")
    say("Adiantamento só pode ser informado em pagamento a prazo", "formaPagamento");
  const { numeroBanco, numeroAgencia, chavePix } = pagamento;
  // Exactly one way to be paid: bank with agency, or PIX. The last two branches are reached only
  // without a PIX key, so they just look for the missing half of the bank pair.
  if (!numeroBanco && !numeroAgencia && !chavePix)
    say("Informe como o responsável recebe o frete: banco e agência, ou a chave PIX", "chavePix");
  else if (chavePix && (numeroBanco || numeroAgencia))
    say("Informe os dados bancários (banco e agência) OU a chave PIX, não os dois", "chavePix");
  else if (numeroBanco && !numeroAgencia) say("Informe também o número da agência", "numeroAgencia");
  else if (numeroAgencia && !numeroBanco) say("Informe também o número do banco", "numeroBanco");
}

export function validaSeguro({ seguro = {}, tipoEmitente }: MdfeJson, report: Report): void {
  // Type 2 carries its own goods and is let off. Types 1 and 3 need the insurance.
  if (!CARRIERS.includes(asNumber(tipoEmitente))) return;
  // Without an insurer one report stands for the whole section, instead of one for each empty
  // field.
  if (!seguro?.seguradora)
    return report("Empresa de transporte precisa informar os dados do seguro", "seguro", "seguradora");
  if (onlyCpfCnpj(seguro.seguradoraCnpj).length !== 14)
    report("CNPJ da seguradora não informado", "seguro", "seguradoraCnpj");
  if (!seguro.numApolice) report("Número da apólice não informado", "seguro", "numApolice");
  if (!seguro.averbacoes) report("Averbações do seguro não informadas", "seguro", "averbacoes");
}

/**
 * The order here is the order of the issues. A new check needs the same two parameters and must be
 * added to this list to run.
 */
const checks = [
  validaIdentificacao,
  validaRodoviario,
  validaCondutores,
  validaCarregamentos,
  validaDescarregamentos,
  validaPercursos,
  validaPagamento,
  validaSeguro,
];

/** Everything that is missing or wrong, in the order of the form. */
export function validaMdfe(mdfe: MdfeJson): Issue[] {
  const issues: Issue[] = [];
  // Each check gets the same manifest and adds to the same list. An early return ends that check
  // only; the next ones still run.
  for (const check of checks) check(mdfe, (text, section, field) => issues.push({ text, section, field }));
  return issues;
}
