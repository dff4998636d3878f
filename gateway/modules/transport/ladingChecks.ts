/** Checks what a bill of lading lacks before it is sent and gets a number, in words for the user. */
import type { CteJson, ParteJson } from "#schema/cte/cte_pb.js";
import { isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { registrationFault } from "../../../src/core/brazil/stateRegistration.ts";
import { isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { missingCbs } from "../../../src/modules/tax/shared/reform.ts";
import {
  ANNULMENT,
  COMPLEMENT,
  isHandedOn,
  normalizaEnum,
  optionsTipoServico,
  optionsTomadorServico,
  SUBSTITUTE,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import { ownRegistrationFault, type Issuer } from "../nfe/shared/issuer.ts";
import { missingOf } from "../nfe/shared/anyDocument.ts";
import { lacksCbs } from "../tax/shared/rates.ts";
import { earlierCarriers, partyOfTaker } from "./ladingDocument.ts";

/**
 * Either kind of number will do, a person's CPF or a company's CNPJ. Both tests run on the value
 * as onlyCpfCnpj returns it, not as it was typed.
 */
const isDocument = (value?: string) => isValidCnpj(onlyCpfCnpj(value)) || isValidCpf(onlyCpfCnpj(value));

/** What the company lacks for issuing any transport document. */
export function companyFaults(issuer: Issuer, hasCertificate: boolean): (string | false)[] {
  // The property names are the words that the user reads in the message, so renaming one changes
  // the text.
  const gaps = missingOf({ CEP: issuer.cep, endereço: issuer.endereco, cidade: issuer.cidadeCodigo, UF: issuer.uf });
  return [
    !hasCertificate && "A empresa ainda não tem um certificado digital A1. Instale-o nas configurações fiscais.",
    ownRegistrationFault(issuer),
    Boolean(gaps) && `O endereço da empresa está incompleto. Falta: ${gaps}.`,
  ];
}

/**
 * A party counts as absent only if both name and document are empty, and then there is one message
 * or none. As soon as one of them is filled, an optional party such as the expedidor is checked as
 * strictly as a needed one.
 */
function partyFaults(name: string, party: ParteJson | undefined, isNeeded: boolean): (string | false)[] {
  if (!party?.nome && !party?.documento) return [isNeeded && `Informe o ${name}.`];
  // Index 1 after the trim asks for at least two characters: "Rua A" gives "u" and counts as
  // filled, while "-" gives undefined and is listed as missing.
  const gaps = missingOf({ endereço: party.endereco?.trim()[1], cidade: party.cidadeCodigo, UF: party.uf });
  return [
    !party.nome && `Falta o nome do ${name}.`,
    !isDocument(party.documento) && `O CPF ou CNPJ do ${name} não é válido.`,
    registrationFault(`do ${name}`, party.uf, party.ie),
    Boolean(gaps) && `O endereço do ${name} está incompleto. Falta: ${gaps}.`,
  ];
}

/**
 * Both are 1 but belong to different fields: ROAD is a value of modal, NORMAL one of tipoCte and
 * tipoServico.
 */
const [ROAD, NORMAL] = [1, 1];

/** The authority wants a CFOP by where the transport begins and ends, and one of its own where that is no state of the company. */
function cfopFault({ cfop, ufInicio, ufFim }: CteJson, { uf }: Issuer): string | false {
  const code = onlyNumber(cfop);
  if (code.length !== 4) return "Informe o CFOP da prestação.";
  // Without both states there is nothing to compare. The missing city gets its own message in
  // ladingFaults.
  if (!ufInicio || !ufFim) return false;
  // The first digit says whether the transport stays within one state: SP to SP gives 5, SP to RJ
  // gives 6.
  const first = ufInicio === ufFim ? "5" : "6";
  // Here the whole code is prescribed. For a company in SP, a transport from MG to RJ needs 6932,
  // and one within MG needs 5932.
  if (ufInicio !== uf)
    return (
      code !== `${first}932` && `O transporte começa em ${ufInicio}, fora do estado da empresa: use o CFOP ${first}932.`
    );
  // From the company's own state only the first digit is checked: SP to RJ refuses 5353 and lets
  // 6353 pass.
  return (
    code[0] !== first &&
    `O CFOP de um transporte ${first === "5" ? "dentro do estado" : "para outro estado"} começa com ${first}.`
  );
}

/**
 * Collects all faults at once instead of stopping at the first, so that the user can mend them in
 * one go. It changes nothing, and start in ladingEmission.ts runs it before a number is drawn.
 */
export function ladingFaults(cte: CteJson, issuer: Issuer, hasCertificate: boolean, outsider?: ParteJson): string[] {
  const { tomador = {}, documentosReferenciados = [], dataEmissao } = cte;
  const day = dayOf(dataEmissao ?? new Date());
  const role = normalizaEnum(tomador.servico, optionsTomadorServico);
  const isOther = optionsTomadorServico.find(({ value }) => value === role)?.text === "Outros";
  // A complement is written without the part on the cargo, so parties, product, weight and notes
  // are not demanded of it. It needs the key of the bill that it adds to instead.
  const isComplement = cte.tipoCte === COMPLEMENT;
  // Empty unless the service is one handed on between carriers. An entry without carrier means
  // that no named party has the CNPJ in the key, and signedLading would then have no name or
  // document to write for it.
  const earlier = earlierCarriers(cte, issuer);
  const hasOriginal = documentosReferenciados.some(({ modelo }) => modelo === "57");
  // The order here is the order in which the user reads the messages. Each entry is a text or a
  // falsy value, so a new check can be added as a plain condition. The payer's role is used as a
  // position, role - 1, so the options must stay in the order of their values from 1. The tax
  // checks ask only for the NORMAL regime, because icms writes a fixed group for the others and
  // reads none of these fields.
  const faults: (string | false)[] = [
    ...companyFaults(issuer, hasCertificate),
    (cte.modal || ROAD) !== ROAD && "Este sistema emite CT-e do modal rodoviário. Escolha o modal rodoviário.",
    cfopFault(cte, issuer),
    !(cte.ufInicio && cte.municipioInicioCodigo) && "Informe a cidade em que o transporte começa.",
    !(cte.ufFim && cte.municipioFimCodigo) && "Informe a cidade em que o transporte termina.",
    ...partyFaults("remetente", cte.remetente, !isComplement),
    ...partyFaults("destinatário", cte.destinatario, !isComplement),
    ...partyFaults("expedidor", cte.expedidor, false),
    ...partyFaults("recebedor", cte.recebedor, false),
    isOther && !(tomador.nome && isDocument(tomador.documento)) && "Informe nome e CPF ou CNPJ de quem paga o frete.",
    isOther &&
      Boolean(tomador.nome) &&
      !outsider?.endereco &&
      "Escolha no cadastro quem paga o frete: o CT-e leva também o endereço dele.",
    !isOther &&
      !partyOfTaker(cte)?.documento &&
      `Quem paga o frete é o ${optionsTomadorServico[role - 1]!.text.toLowerCase()}, que não está informado.`,
    !(toCents(cte.valorPrestacao) > 0) && "O valor da prestação precisa ser maior que zero.",
    !isComplement && !cte.produtoPredominante && "Informe o produto predominante da carga.",
    !isComplement &&
      !(Number(cte.pesoTotal) || Number(cte.quantidadeCarga)) &&
      "Informe o peso ou os volumes da carga.",
    !isComplement && !documentosReferenciados.length && "Informe as notas que viajam com este CT-e, na aba Documentos.",
    isComplement && !hasOriginal && "Informe, na aba Documentos, a chave do CT-e que este complementa.",
    cte.tipoCte === SUBSTITUTE &&
      !hasOriginal &&
      "Informe, na aba Documentos, também a chave do CT-e que este substitui.",
    isHandedOn(cte) &&
      !earlier.length &&
      "Informe, na aba Documentos, também a chave do CT-e da transportadora anterior.",
    earlier.some(({ carrier }) => !carrier) &&
      "A transportadora do CT-e anterior precisa ser quem paga o frete, ou o expedidor.",
    hasOriginal &&
      (cte.tipoCte || NORMAL) === NORMAL &&
      normalizaEnum(cte.tipoServico, optionsTipoServico) === NORMAL &&
      "A aba Documentos traz a chave de um CT-e. Se este o substitui ou complementa, escolha o tipo em Outros dados. Se não, exclua a chave.",
    cte.tipoCte === ANNULMENT &&
      "A SEFAZ não recebe mais CT-e de anulação. Para corrigir o valor de um frete, emita um CT-e de substituição.",
    onlyNumber(cte.rntrc).length !== 8 && "O RNTRC da transportadora precisa ter 8 dígitos.",
    issuer.regime === "NORMAL" && lacksCbs(day) && missingCbs(day),
    issuer.regime === "NORMAL" && !cte.icmsCst && "Escolha o CST do ICMS.",
    issuer.regime === "NORMAL" &&
      ["00", "20"].includes(cte.icmsCst ?? "") &&
      !Number(cte.icmsPIcms) &&
      `Informe a alíquota do ICMS: o CST ${cte.icmsCst} é de um frete tributado.`,
    ...documentosReferenciados.map(
      ({ chave = "" }) => !isValidAccessKey(chave) && `A chave ${chave} é inválida: confira os números.`,
    ),
  ];
  // Drops the checks that passed. An empty list means that the bill may be issued.
  return faults.filter((fault): fault is string => Boolean(fault));
}
