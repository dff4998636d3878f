/** Writes the declaration of a service (DPS) as XML in the national layout, whose order of elements is fixed. */
import type {
  EnderecoObraJson,
  Nfse_IBSCBSJson as IbsCbsJson,
  NfseJson,
  ServicoItemJson,
  TomadorJson,
} from "#schema/nfse/nfse_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { fromCents, round, sum, type Decimal } from "../../../src/core/money/money.ts";
import { toDayText } from "../../../src/core/format/dates.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { isIssNoSimples, isMei, isOutsideIss, owesIss } from "../../../src/modules/nfse/shared/rules.ts";
import { localTime, writeXml, type Xml, type XmlObject } from "../../core/xml.ts";
import type { Signer } from "../settings/shared/certificate.ts";
import { fiscalText, neighbourhoodText } from "../nfe/shared/fiscalText.ts";
import type { Issuer } from "../nfe/shared/issuer.ts";
import { signatureOf } from "../nfe/shared/signature.ts";
import { documentElement } from "../nfe/shared/anyDocument.ts";
import { PROPERTY, REMAINING_SERVICES } from "./data/indicators.ts";
import { cityOfProperty, isLease, leaseOf, unitsOf } from "./property.ts";

export const NAMESPACE = "http://www.sped.fazenda.gov.br/nfse";
const VERSION = "1.01";
const PROGRAM = "Orbiva 1.0";

const money = (value?: Decimal) => round(value).toFixed(2);
const optional = (value: Decimal) => (Number(value ?? 0) ? money(value) : undefined);
const text = (value: string | undefined, length = 255) => fiscalText(value, length);
const digits = (value?: string) => onlyNumber(value) || undefined;
export const BRAZIL = "1058";

function addressOf({ endereco = {}, codigoPais }: Pick<TomadorJson, "endereco" | "codigoPais">): XmlObject | undefined {
  if (!endereco.logradouro) return undefined;
  const isAbroad = Boolean(codigoPais) && codigoPais !== BRAZIL;
  return {
    ...(isAbroad
      ? {
          endExt: {
            cPais: codigoPais,
            cEndPost: text(endereco.cep, 11),
            xCidade: text(endereco.municipio, 60),
            xEstProvReg: text(endereco.uf, 60),
          },
        }
      : { endNac: { cMun: digits(endereco.codigoMunicipio), CEP: digits(endereco.cep) } }),
    xLgr: text(endereco.logradouro),
    nro: text(endereco.numero, 60) ?? "S/N",
    xCpl: text(endereco.complemento, 156),
    xBairro: neighbourhoodText(endereco.bairro),
  };
}

const siteOf = ({ cep, logradouro, numero, complemento, bairro }: EnderecoObraJson = {}): XmlObject | undefined =>
  logradouro
    ? {
        CEP: digits(cep),
        xLgr: text(logradouro),
        nro: text(numero, 60) ?? "S/N",
        xCpl: text(complemento, 156),
        xBairro: neighbourhoodText(bairro),
      }
    : undefined;

const customer = (note: NfseJson): XmlObject | undefined => {
  const { tomador = {}, semTomador } = note;
  if (semTomador || !tomador.nome) return undefined;
  const own = documentElement(tomador.cpfCnpj);
  return {
    ...(Object.keys(own).length ? own : tomador.nif ? { NIF: text(tomador.nif, 40) } : { cNaoNIF: "0" }),
    IM: text(tomador.im, 15),
    xNome: text(tomador.nome, 150),
    end: addressOf(tomador),
    fone: /\d{6,20}$/.exec(digits(tomador.fone) ?? "")?.[0],
    email: text(tomador.email, 80),
  };
};

/** Special tax regimes with their codes: none, cooperative, estimate, city's micro-company, notary, professional, professionals' company. */
export const regimes: Record<string, string> = {
  REGIME_ESPECIAL_COOPERATIVA: "1",
  REGIME_ESPECIAL_ESTIMATIVA: "2",
  REGIME_ESPECIAL_MICROEMPRESA_MUNICIPAL: "3",
  REGIME_ESPECIAL_SOCIEDADE_DE_PROFISSIONAIS: "6",
};
export const assessments: Record<string, string> = {
  REGIME_APURACAO_SN_COMPLETO: "1",
  REGIME_APURACAO_SN_ISSQN_FORA: "2",
  REGIME_APURACAO_SN_TODOS_FORA: "3",
};

const isSimples = (note: NfseJson) => Boolean(note.optanteSimplesNacional) && !isMei(note);

const lineText = ({ servicoNome, quantidade, un, total, obs }: ServicoItemJson) =>
  [
    `${quantityText(quantidade)} ${un ?? ""} ${servicoNome ?? ""}`.replace(/ +/g, " "),
    `R$ ${money(total).replace(".", ",")}`,
    obs,
  ]
    .filter(Boolean)
    .join(" - ");

/** Description of the services for the customer. */
const descriptionOf = ({ servicos = [], obs }: NfseJson): string =>
  [...servicos.map(lineText), obs].filter(Boolean).join("; ");

function municipalTax(note: NfseJson): XmlObject {
  const { naturezaOperacao, localPrestacao, tributacaoMunicipal: own = {}, impostos = {} } = note;
  const kind = isOutsideIss(note)
    ? "4"
    : naturezaOperacao === "NATUREZA_OPERACAO_IMUNE"
      ? "2"
      : localPrestacao?.exterior
        ? "3"
        : "1";
  const suspended =
    naturezaOperacao === "NATUREZA_OPERACAO_SUSPENSA_POR_DECISAO_JUDICIAL"
      ? "1"
      : naturezaOperacao === "NATUREZA_OPERACAO_SUSPENSA_POR_PROCESSO_ADMINISTRATIVO"
        ? "2"
        : undefined;
  const benefit = own.beneficioMunicipal;
  return {
    tribISSQN: kind,
    cPaisResult: kind === "3" ? own.paisResultado || localPrestacao?.codigoPais : undefined,
    tpImunidade: kind === "2" ? String(own.tipoImunidade ?? 0) : undefined,
    exigSusp: suspended && { tpSusp: suspended, nProcesso: text(own.numeroProcesso, 30) },
    BM: benefit?.numero
      ? {
          nBM: benefit.numero,
          vRedBCBM: optional(benefit.valorReducao),
          pRedBCBM: Number(benefit.valorReducao) ? undefined : optional(benefit.percentualReducao),
        }
      : undefined,
    tpRetISSQN: !owesIss(note) ? "1" : own.issRetidoPeloIntermediario ? "3" : impostos.issReter ? "2" : "1",
    pAliq: owesIss(note) && !isIssNoSimples(note) ? money(impostos.issAliquota) : undefined,
  };
}

function federalTaxes({ pisCofins = {}, impostos = {} }: NfseJson): XmlObject | undefined {
  const contributions: XmlObject | undefined = pisCofins.cst
    ? {
        CST: pisCofins.cst,
        vBCPisCofins: optional(pisCofins.baseCalculo),
        pAliqPis: optional(pisCofins.aliquotaPis),
        pAliqCofins: optional(pisCofins.aliquotaCofins),
        vPis: optional(impostos.valorPis),
        vCofins: optional(impostos.valorCofins),
        tpRetPisCofins: pisCofins.tipoRetencao || "0",
      }
    : undefined;
  return {
    piscofins: contributions,
    vRetCP: optional(impostos.valorInss),
    vRetIRRF: optional(impostos.valorIr),
    vRetCSLL: optional(impostos.valorCsll),
  };
}

function burden({ totalTributos: sums = {}, optanteSimplesNacional, aliquotaSimplesNacional }: NfseJson): XmlObject {
  if (Number(sums.valorFederal) || Number(sums.valorEstadual) || Number(sums.valorMunicipal)) {
    return {
      vTotTrib: {
        vTotTribFed: money(sums.valorFederal),
        vTotTribEst: money(sums.valorEstadual),
        vTotTribMun: money(sums.valorMunicipal),
      },
    };
  }
  if (Number(sums.percentualFederal) || Number(sums.percentualEstadual) || Number(sums.percentualMunicipal)) {
    return {
      pTotTrib: {
        pTotTribFed: money(sums.percentualFederal),
        pTotTribEst: money(sums.percentualEstadual),
        pTotTribMun: money(sums.percentualMunicipal),
      },
    };
  }
  return optanteSimplesNacional && Number(aliquotaSimplesNacional)
    ? { pTotTribSN: money(aliquotaSimplesNacional) }
    : { indTotTrib: "0" };
}

function deductions({ deducoes = {}, servicos = [] }: NfseJson): XmlObject | undefined {
  const documents = (deducoes.documentos ?? []).map((document) => ({
    chNFSe: digits(document.chave),
    nDoc: document.chave ? undefined : text(document.numero),
    tpDedRed: "99",
    dtEmiDoc: document.dataEmissao && toDayText(document.dataEmissao),
    vDedutivelRedutivel: money(document.valorDedutivel),
    vDeducaoReducao: money(document.valorDeducao),
  }));
  const own = sum(servicos.map(({ impostos }) => impostos?.valorDeducoes));
  if (documents.length) return { documentos: { docDedRed: documents } };
  if (Number(deducoes.percentual) && !Number(deducoes.valor) && !own) return { pDR: money(deducoes.percentual) };
  const all = sum([deducoes.valor, own]);
  return all ? { vDR: money(all) } : undefined;
}

function propertyOf(note: NfseJson): XmlObject | undefined {
  const property = note.ibscbs?.imovel ?? {};
  const units = unitsOf(property);
  const isLet = isLease(note);
  if (!units.length && !isLet) return undefined;
  const { share, total, discount, conditional } = leaseOf(note);
  return {
    cMun: digits(cityOfProperty(property)),
    gLocacao: isLet
      ? {
          pCopropriedade: money(share),
          vTotOper: money(fromCents(total)),
          vDescIncondTot: optional(fromCents(discount)),
          vDescCondTot: optional(fromCents(conditional)),
          dVencOrig: property.locacao?.dataVencimentoOriginal,
        }
      : undefined,
    gUnidImob: units.map(({ inscImobFisc, cCib, endereco, ajustesBc = [] }) => ({
      inscImobFisc: text(inscImobFisc, 30),
      cCIB: text(cCib, 8),
      end: cCib ? undefined : siteOf(endereco),
      gAjusteBCLocImoveis: ajustesBc.map(({ tipo, descricao, valor }) => ({
        tpAjusteBCLocImoveis: tipo,
        xTpAjusteBCLocImoveis: tipo === "99" ? text(descricao, 150) : undefined,
        vAjusteBCLocImoveis: money(valor),
      })),
    })),
  };
}

const acquirerId = ({ cnpj, cpf, nif, cNaoNif }: NonNullable<IbsCbsJson["adquirente"]>): XmlObject => {
  const own = documentElement(cnpj || cpf);
  return Object.keys(own).length ? own : nif ? { NIF: text(nif, 40) } : { cNaoNIF: String(cNaoNif ?? 0) };
};

function reformGroup(note: NfseJson): XmlObject | undefined {
  if (!note.ibsCbsHabilitado) return undefined;
  const { codigoIndop, consumoPessoal, adquirente, bemMovel, valores }: IbsCbsJson = note.ibscbs ?? {};
  const trib = valores?.trib;
  const cClassTrib = trib?.cClassTrib || "000001";
  const regular = trib?.gTribRegular?.cClassTribReg;
  const passed = valores?.gReeRepRes?.documentos ?? [];
  return {
    finNFSe: "0",
    indFinal: consumoPessoal ? "1" : "0",
    cIndOp: codigoIndop || (isLease(note) ? PROPERTY : REMAINING_SERVICES),
    indDest: adquirente?.nome ? "1" : "0",
    dest: adquirente?.nome
      ? {
          ...acquirerId(adquirente),
          xNome: text(adquirente.nome, 150),
          end: addressOf(adquirente),
          fone: digits(adquirente.fone),
          email: text(adquirente.email, 80),
        }
      : undefined,
    imovel: propertyOf(note),
    bensMoveis: bemMovel?.descricao
      ? { NCM: digits(bemMovel.ncm), xNCM: text(bemMovel.descricao, 150), qtde: String(bemMovel.quantidade || 1) }
      : undefined,
    valores: {
      gReeRepRes: passed.length
        ? {
            documentos: passed.map((document) => ({
              docOutro: { nDoc: text(document.chave), xDoc: text(document.descricao) },
              fornec: document.fornecedorNome
                ? { ...documentElement(document.fornecedorCpfCnpj), xNome: text(document.fornecedorNome, 150) }
                : undefined,
              dtEmiDoc: document.dataEmissao && toDayText(document.dataEmissao),
              tpReeRepRes: document.tipo || "99",
              vlrReeRepRes: money(document.valor),
            })),
          }
        : undefined,
      trib: {
        gIBSCBS: {
          CST: trib?.cst || cClassTrib.slice(0, 3),
          cClassTrib,
          cCredPres: trib?.cCredPres,
          gTribRegular: regular
            ? { CSTReg: trib?.gTribRegular?.cstReg || regular.slice(0, 3), cClassTribReg: regular }
            : undefined,
          gDif:
            trib?.gDif && (trib.gDif.pDifUf || trib.gDif.pDifMun || trib.gDif.pDifCbs)
              ? {
                  pDifUF: money(trib.gDif.pDifUf),
                  pDifMun: money(trib.gDif.pDifMun),
                  pDifCBS: money(trib.gDif.pDifCbs),
                }
              : undefined,
        },
      },
    },
  };
}

function serviceGroup(note: NfseJson, issuer: Issuer): XmlObject {
  const {
    servicos = [],
    localPrestacao: place = {},
    construcaoCivil: work = {},
    atividadeEvento: event = {},
    exploracaoRodoviaria: toll = {},
    informacoesComplementares: more = {},
  } = note;
  const [first = {}] = servicos;
  return {
    locPrest: place.exterior
      ? { cPaisPrestacao: place.codigoPais }
      : { cLocPrestacao: place.cidadeCodigo || issuer.cidadeCodigo },
    cServ: {
      cTribNac: digits(first.codigoTributacaoNacional),
      cTribMun: text(first.codigoTributacaoMunicipal, 3),
      xDescServ: text(descriptionOf(note), 2000),
      cNBS: digits(first.codigoNbs),
    },
    lsadppu: undefined,
    obra:
      work.codigoObra || work.cib || work.endereco?.logradouro
        ? {
            inscImobFisc: text(work.inscricaoImobiliaria, 30),
            cObra: text(work.codigoObra, 30),
            cCIB: work.codigoObra ? undefined : text(work.cib, 8),
            end: work.codigoObra || work.cib ? undefined : siteOf(work.endereco),
          }
        : undefined,
    atvEvento: event.nome
      ? {
          xNome: text(event.nome),
          dtIni: event.dataInicio,
          dtFim: event.dataFim,
          idAtvEvt: text(event.idEvento, 30),
          end: event.idEvento ? undefined : siteOf(event.endereco),
        }
      : undefined,
    explRod: toll.placa
      ? {
          categVeic: toll.categoriaVeiculo,
          nEixos: toll.numeroEixos,
          rodagem: String(toll.rodagem ?? ""),
          sentido: toll.sentido,
          placa: toll.placa,
          codAcessoPed: toll.codigoAcessoPedagio,
          codContrato: toll.codigoContrato,
        }
      : undefined,
    infoCompl: {
      idDocTec: text(more.documentoResponsabilidadeTecnica || work.codigoArt, 40),
      docRef: text(more.documentoReferencia),
      xPed: text(more.numeroPedido, 60),
      gItemPed: more.itensPedido?.length ? { xItemPed: more.itensPedido.map((item) => text(item, 60)) } : undefined,
    },
  };
}

/** Unique id of a declaration, made of city, company, series and number. */
export const declarationId = ({ serie = "1", rps }: NfseJson, issuer: Issuer): string =>
  `DPS${issuer.cidadeCodigo.padStart(7, "0")}${issuer.cnpj.length === 11 ? "1" : "2"}${issuer.cnpj.padStart(14, "0")}${serie.padStart(5, "0")}${String(rps?.numeroRps ?? "").padStart(15, "0")}`;

export function signedXml(note: NfseJson, issuer: Issuer, signer: Signer): string {
  const id = declarationId(note, issuer);
  const { notaSubstituta: replaced, intermediario: broker = {}, descontoIncondicional, descontoCondicional } = note;
  const content: Record<string, Xml> = {
    "@xmlns": NAMESPACE,
    "@Id": id,
    tpAmb: "2",
    dhEmi: localTime(note.dataHoraEmissao!),
    verAplic: PROGRAM,
    serie: note.serie,
    nDPS: note.rps?.numeroRps,
    dCompet: toDayText(note.dataCompetencia),
    tpEmit: "1",
    cLocEmi: issuer.cidadeCodigo,
    subst: replaced?.eSubstituidora
      ? {
          chSubstda: replaced.chaveNotaSubstituida,
          cMotivo: replaced.codigoMotivo,
          xMotivo: text(replaced.motivoSubstituicao),
        }
      : undefined,
    prest: {
      ...documentElement(issuer.cnpj),
      IM: text(issuer.im, 15),
      fone: digits(issuer.telefone),
      regTrib: {
        opSimpNac: isMei(note) ? "2" : isSimples(note) ? "3" : "1",
        regApTribSN: isSimples(note) ? (assessments[note.regApTribSn ?? ""] ?? "1") : undefined,
        regEspTrib: regimes[note.regimeEspecial ?? ""] ?? "0",
      },
    },
    toma: customer(note),
    interm: broker.nome
      ? { ...documentElement(broker.cpfCnpj), IM: text(broker.im, 15), xNome: text(broker.nome, 150) }
      : undefined,
    serv: serviceGroup(note, issuer),
    valores: {
      vServPrest: { vServ: money(note.subtotal) },
      vDescCondIncond: { vDescIncond: optional(descontoIncondicional), vDescCond: optional(descontoCondicional) },
      vDedRed: deductions(note),
      trib: { tribMun: municipalTax(note), tribFed: federalTaxes(note), totTrib: burden(note) },
    },
    IBSCBS: reformGroup(note),
  };
  const element = writeXml("infDPS", content);
  // The namespace is declared only at the root.
  return `<DPS xmlns="${NAMESPACE}" versao="${VERSION}">${element.replace(/ xmlns="[^"]+"/, "")}${signatureOf(element, id, signer)}</DPS>`;
}
