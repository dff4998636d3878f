/** Reads a note of services from its XML. Amounts are taken as they are, not recalculated. */
import type {
  EnderecoObraJson,
  Nfse_IBSCBSJson as IbsCbsJson,
  NfseJson,
  ServicoItemJson,
  TomadorJson,
} from "#schema/nfse/nfse_pb.js";
import { sum } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { allAt, at, numberAt, textAt, type XmlRead } from "../../core/xml.ts";
import { assessments, BRAZIL, regimes } from "./document.ts";
import { cityOf } from "./shared/cityHall.ts";

/**
 * Empty or unparsable text gives undefined, because toISOString would throw on an invalid date. A
 * valid time is converted to UTC: "2025-03-10T09:00:00-03:00" becomes "2025-03-10T12:00:00.000Z".
 */
const moment = (text: string): string | undefined =>
  text && !Number.isNaN(Date.parse(text)) ? new Date(text).toISOString() : undefined;
/** A day without a time is stored as midnight in Brasília. */
const dayMoment = (text: string): string | undefined =>
  /^\d{4}-\d\d-\d\d$/.test(text) ? new Date(`${text}T00:00:00-03:00`).toISOString() : moment(text);
/**
 * Looks up a table backwards: the tables map a name to its layout code, and this returns the first
 * name whose code matches. A code that is not in the table gives undefined. The cast to Name is
 * not checked at run time, so the caller must ask for the type that fits the table it passes.
 */
const named = <Name extends string>(names: Readonly<Record<string, string>>, code: string) =>
  Object.keys(names).find((name) => names[name] === code) as Name | undefined;

/**
 * The CNPJ wins if a party has both numbers. Customers, intermediaries and suppliers of reimbursed
 * documents all go through here.
 */
const documentAt = (party: XmlRead) => textAt(party, "CNPJ") || textAt(party, "CPF");

/** Look up the city's name, because the layout has only its code. */
function addressIn(context: Context, party: XmlRead): NonNullable<TomadorJson["endereco"]> {
  const codigoMunicipio = textAt(party, "end.endNac.cMun");
  const city = cityOf(context, codigoMunicipio);
  // National and foreign addresses sit in different branches, endNac and endExt, so the city,
  // state and postal code try the national source first and then the foreign one. The state of a
  // foreign address is cut to its first two characters to fit uf.
  return {
    logradouro: textAt(party, "end.xLgr"),
    numero: textAt(party, "end.nro"),
    complemento: textAt(party, "end.xCpl"),
    bairro: textAt(party, "end.xBairro"),
    codigoMunicipio,
    municipio: city?.nome || textAt(party, "end.endExt.xCidade"),
    uf: city?.uf || textAt(party, "end.endExt.xEstProvReg").slice(0, 2),
    cep: textAt(party, "end.endNac.CEP") || textAt(party, "end.endExt.cEndPost"),
  };
}

function customerIn(context: Context, party: XmlRead): TomadorJson | undefined {
  const nome = textAt(party, "xNome");
  // A party without a name counts as no customer, even if it has a document number. readNote turns
  // this undefined into semTomador.
  if (!nome) return undefined;
  // A country code is read from a foreign address only, so a customer without one is taken to be
  // in Brazil.
  return {
    nome,
    cpfCnpj: documentAt(party),
    im: textAt(party, "IM"),
    nif: textAt(party, "NIF"),
    fone: textAt(party, "fone"),
    email: textAt(party, "email"),
    codigoPais: textAt(party, "end.endExt.cPais") || BRAZIL,
    endereco: addressIn(context, party),
  };
}

/**
 * Works, events and units of a property keep the postal code directly under "end", not under
 * "end.endNac" as addressIn expects. No city is read here; propertyIn adds it for a property
 * stored as its single unit.
 */
const siteIn = (place: XmlRead): EnderecoObraJson => ({
  cep: textAt(place, "end.CEP"),
  logradouro: textAt(place, "end.xLgr"),
  numero: textAt(place, "end.nro"),
  complemento: textAt(place, "end.xCpl"),
  bairro: textAt(place, "end.xBairro"),
});

/** Place of the service, its intermediary, and the work, event, road or order to which it belongs. */
function serviceIn(context: Context, declaration: XmlRead): NfseJson {
  const [service, broker] = [at(declaration, "serv"), at(declaration, "interm")];
  // The variables take their groups by position, so both lists must stay in the same order. A
  // group that is absent is falsy, which the conditional spreads below rely on.
  const [work, event, toll, more] = ["obra", "atvEvento", "explRod", "infoCompl"].map((name) => at(service, name));
  const cidadeCodigo = textAt(service, "locPrest.cLocPrestacao");
  const city = cityOf(context, cidadeCodigo);
  const country = textAt(service, "locPrest.cPaisPrestacao");
  // A country code decides that the service was provided abroad, and then no city is stored. Each
  // optional group adds its key only if the XML has it. Order items that are not plain text are
  // dropped from itensPedido.
  return {
    localPrestacao: country
      ? { exterior: true, codigoPais: country }
      : { cidadeCodigo, cidade: city?.nome, uf: city?.uf },
    ...(broker && {
      intermediario: { nome: textAt(broker, "xNome"), cpfCnpj: documentAt(broker), im: textAt(broker, "IM") },
    }),
    ...(work && {
      construcaoCivil: {
        codigoObra: textAt(work, "cObra"),
        inscricaoImobiliaria: textAt(work, "inscImobFisc"),
        cib: textAt(work, "cCIB"),
        endereco: siteIn(work),
      },
    }),
    ...(event && {
      atividadeEvento: {
        nome: textAt(event, "xNome"),
        dataInicio: textAt(event, "dtIni"),
        dataFim: textAt(event, "dtFim"),
        idEvento: textAt(event, "idAtvEvt"),
        endereco: siteIn(event),
      },
    }),
    ...(toll && {
      exploracaoRodoviaria: {
        categoriaVeiculo: textAt(toll, "categVeic"),
        numeroEixos: textAt(toll, "nEixos"),
        rodagem: numberAt(toll, "rodagem"),
        sentido: textAt(toll, "sentido"),
        placa: textAt(toll, "placa"),
        codigoAcessoPedagio: textAt(toll, "codAcessoPed"),
        codigoContrato: textAt(toll, "codContrato"),
      },
    }),
    ...(more && {
      informacoesComplementares: {
        documentoResponsabilidadeTecnica: textAt(more, "idDocTec"),
        documentoReferencia: textAt(more, "docRef"),
        numeroPedido: textAt(more, "xPed"),
        itensPedido: allAt(more, "gItemPed.xItemPed").filter((item) => typeof item === "string"),
      },
    }),
  };
}

function municipalIn(declaration: XmlRead): NfseJson {
  const tax = at(declaration, "valores.trib.tribMun");
  const suspended = textAt(tax, "exigSusp.tpSusp");
  // The order of the tests matters: immunity comes before suspension, so a note with tribISSQN "2"
  // and tpSusp "1" is stored as immune. Whatever matches none of the three tests counts as taxed
  // in the municipality.
  const naturezaOperacao =
    textAt(tax, "tribISSQN") === "2"
      ? "NATUREZA_OPERACAO_IMUNE"
      : suspended === "1"
        ? "NATUREZA_OPERACAO_SUSPENSA_POR_DECISAO_JUDICIAL"
        : suspended === "2"
          ? "NATUREZA_OPERACAO_SUSPENSA_POR_PROCESSO_ADMINISTRATIVO"
          : "NATUREZA_OPERACAO_TRIBUTACAO_NO_MUNICIPIO";
  // One code, tpRetISSQN, feeds two flags in two places: "3" sets retention by the intermediary
  // here, and "2" sets issReter in taxesIn. They can't both be true for the same note.
  return {
    naturezaOperacao,
    tributacaoMunicipal: {
      tipoImunidade: numberAt(tax, "tpImunidade"),
      numeroProcesso: textAt(tax, "exigSusp.nProcesso"),
      paisResultado: textAt(tax, "cPaisResult"),
      issRetidoPeloIntermediario: textAt(tax, "tpRetISSQN") === "3",
      beneficioMunicipal: {
        numero: textAt(tax, "BM.nBM"),
        valorReducao: numberAt(tax, "BM.vRedBCBM"),
        percentualReducao: numberAt(tax, "BM.pRedBCBM"),
      },
    },
  };
}

/** A property with a single unit is stored as that unit. */
function propertyIn(context: Context, place: XmlRead): NonNullable<IbsCbsJson["imovel"]> {
  const codigoMunicipio = textAt(place, "cMun");
  const city = cityOf(context, codigoMunicipio);
  const units = allAt(place, "gUnidImob").map((unit) => ({
    inscImobFisc: textAt(unit, "inscImobFisc"),
    cCib: textAt(unit, "cCIB"),
    endereco: siteIn(unit),
    ajustesBc: allAt(unit, "gAjusteBCLocImoveis").map((part) => ({
      tipo: textAt(part, "tpAjusteBCLocImoveis"),
      descricao: textAt(part, "xTpAjusteBCLocImoveis"),
      valor: numberAt(part, "vAjusteBCLocImoveis"),
    })),
  }));
  // With no units, "only" is undefined; with two or more, "others" is not empty. Both cases take
  // the branch that keeps the list.
  const [only, ...others] = units;
  // The city belongs to the property, not to its units, so it is spread after the unit's own
  // street address when the two are joined.
  const where = { codigoMunicipio, municipio: city?.nome, uf: city?.uf };
  const lease = at(place, "gLocacao");
  // A single unit with adjustments stays in the list, because untaxedByReform adds up adjustments
  // from unidades only, and the property itself has no place for them. So one unit without
  // adjustments is flattened, while one unit with a single adjustment is not. unitsOf reads both
  // forms.
  return {
    codigoMunicipio,
    ...(only && !others.length && !only.ajustesBc.length
      ? { inscImobFisc: only.inscImobFisc, cCib: only.cCib, endereco: { ...only.endereco, ...where } }
      : { endereco: where, unidades: units }),
    ...(lease && {
      locacao: {
        percentualCopropriedade: numberAt(lease, "pCopropriedade"),
        valorTotalOperacao: numberAt(lease, "vTotOper"),
        descontoIncondicionalTotal: numberAt(lease, "vDescIncondTot"),
        descontoCondicionalTotal: numberAt(lease, "vDescCondTot"),
        dataVencimentoOriginal: textAt(lease, "dVencOrig"),
      },
    }),
  };
}

function reformIn(context: Context, declaration: XmlRead): NfseJson {
  const group = at(declaration, "IBSCBS");
  // Without the group only the flag is stored. Readers of the note must therefore expect ibscbs to
  // be undefined.
  if (!group) return { ibsCbsHabilitado: false };
  // As in serviceIn, the names and the paths are matched by position.
  const [receiver, property, goods, tax] = ["dest", "imovel", "bensMoveis", "valores.trib.gIBSCBS"].map((path) =>
    at(group, path),
  );
  // Unlike customerIn, the receiver gets no default country. The documents listed under gReeRepRes
  // are the amounts that untaxedByReform adds up as money that only passes through.
  return {
    ibsCbsHabilitado: true,
    ibscbs: {
      codigoIndop: textAt(group, "cIndOp"),
      consumoPessoal: textAt(group, "indFinal") === "1",
      ...(receiver && {
        adquirente: {
          cnpj: textAt(receiver, "CNPJ"),
          cpf: textAt(receiver, "CPF"),
          nif: textAt(receiver, "NIF"),
          cNaoNif: numberAt(receiver, "cNaoNIF"),
          nome: textAt(receiver, "xNome"),
          fone: textAt(receiver, "fone"),
          email: textAt(receiver, "email"),
          codigoPais: textAt(receiver, "end.endExt.cPais"),
          endereco: addressIn(context, receiver),
        },
      }),
      ...(property && { imovel: propertyIn(context, property) }),
      ...(goods && {
        bemMovel: { ncm: textAt(goods, "NCM"), descricao: textAt(goods, "xNCM"), quantidade: numberAt(goods, "qtde") },
      }),
      valores: {
        gReeRepRes: {
          documentos: allAt(group, "valores.gReeRepRes.documentos").map((document) => ({
            tipo: textAt(document, "tpReeRepRes"),
            descricao: textAt(document, "docOutro.xDoc"),
            chave: textAt(document, "docOutro.nDoc"),
            fornecedorCpfCnpj: documentAt(at(document, "fornec")),
            fornecedorNome: textAt(document, "fornec.xNome"),
            dataEmissao: dayMoment(textAt(document, "dtEmiDoc")),
            valor: numberAt(document, "vlrReeRepRes"),
          })),
        },
        trib: {
          cst: textAt(tax, "CST"),
          cClassTrib: textAt(tax, "cClassTrib"),
          cCredPres: textAt(tax, "cCredPres"),
          gTribRegular: {
            cstReg: textAt(tax, "gTribRegular.CSTReg"),
            cClassTribReg: textAt(tax, "gTribRegular.cClassTribReg"),
          },
          gDif: {
            pDifUf: numberAt(tax, "gDif.pDifUF"),
            pDifMun: numberAt(tax, "gDif.pDifMun"),
            pDifCbs: numberAt(tax, "gDif.pDifCBS"),
          },
        },
      },
    },
  };
}

/** Number, series and date of the note. */
function identityIn(note: XmlRead, declaration: XmlRead): NfseJson {
  const text = (path: string) => textAt(declaration, path);
  // The Id attribute is the access key with "NFS" in front; only a prefix at the very start is
  // removed.
  const chaveAcesso = textAt(note, "@Id").replace(/^NFS/, "");
  // The time of processing comes first, and the time in the declaration is used only if that text
  // is empty. A processing time that can't be parsed gives undefined, with no second try.
  const issued = moment(textAt(note, "dhProc") || text("dhEmi"));
  // The verification code is the nine characters before the last one of the access key: a key
  // ending in "0123456789" gives "012345678". The status is fixed, not read from the XML. Any
  // tpAmb other than "1" counts as a test environment. The competence day "2025-03-10" is stored
  // as "2025-03-10T03:00:00.000Z", which is midnight in Brasília.
  return {
    numero: textAt(note, "nNFSe"),
    chaveAcesso,
    codigoVerificacao: chaveAcesso.slice(-10, -1),
    situacao: "SITUACAO_AUTORIZADA",
    ambiente: text("tpAmb") === "1" ? "AMBIENTE_PRODUCAO" : "AMBIENTE_HOMOLOGACAO",
    serie: text("serie"),
    rps: {
      numeroRps: text("nDPS"),
      serie: text("serie"),
      dataHoraEnvio: moment(text("dhEmi")),
      dataHoraProcessamento: issued,
    },
    dataHoraEmissao: issued,
    dataCompetencia: dayMoment(text("dCompet")),
    ...(text("subst.chSubstda") && {
      notaSubstituta: {
        eSubstituidora: true,
        chaveNotaSubstituida: text("subst.chSubstda"),
        codigoMotivo: text("subst.cMotivo"),
        motivoSubstituicao: text("subst.xMotivo"),
      },
    }),
  };
}

/** Tax regime of the issuer. */
function regimeIn(declaration: XmlRead): NfseJson {
  const regime = at(declaration, "prest.regTrib");
  const simples = textAt(regime, "opSimpNac");
  // Code "2" sets the MEI regime and hides any special regime in regEspTrib. It leaves
  // optanteSimplesNacional false, since only "3" sets that flag.
  return {
    optanteSimplesNacional: simples === "3",
    regApTribSn: named(assessments, textAt(regime, "regApTribSN")),
    regimeEspecial: simples === "2" ? "REGIME_ESPECIAL_MEI" : named(regimes, textAt(regime, "regEspTrib")),
  };
}

/** The note's only item: the layout has a single service, whatever it was made from. */
function itemIn(note: XmlRead, declaration: XmlRead): ServicoItemJson {
  const codes = at(declaration, "serv.cServ");
  // Price of the service before discounts. The quantity is fixed at 1, so it serves as both unit
  // price and total, and readNote uses it as the subtotal.
  const amount = numberAt(declaration, "valores.vServPrest.vServ");
  const nationalCode = textAt(codes, "cTribNac");
  const rate = numberAt(note, "valores.pAliqAplic");
  // Texts and codes come from the declaration, while the tax base, rate and ISS come from the
  // outer note. The short service code is the first four digits of the national one: "140101"
  // gives "1401".
  return {
    id: newId(),
    servicoNome: textAt(codes, "xDescServ").slice(0, 300),
    quantidade: 1,
    un: "UN",
    valorUnitario: amount,
    total: amount,
    descontoIncondicional: numberAt(declaration, "valores.vDescCondIncond.vDescIncond"),
    codigoTributacaoNacional: nationalCode,
    codigoServico: nationalCode.slice(0, 4),
    codigoTributacaoMunicipal: textAt(codes, "cTribMun"),
    codigoNbs: textAt(codes, "cNBS"),
    descricaoServico: textAt(note, "xTribNac"),
    impostos: {
      baseCalculo: numberAt(note, "valores.vBC"),
      aliquotaIss: rate,
      aliquotaIssAplicada: rate,
      valorIss: numberAt(note, "valores.vISSQN"),
      valorDeducoes: numberAt(declaration, "valores.vDedRed.vDR"),
    },
  };
}

function deductionsIn(declaration: XmlRead): NfseJson["deducoes"] {
  const deductions = at(declaration, "valores.vDedRed");
  // Holds the percentage and the documents only. The deducted amount, vDR, is stored with the
  // item's taxes by itemIn.
  return {
    percentual: numberAt(deductions, "pDR"),
    documentos: allAt(deductions, "documentos.docDedRed").map((document) => ({
      chave: textAt(document, "chNFSe"),
      numero: textAt(document, "nDoc"),
      dataEmissao: dayMoment(textAt(document, "dtEmiDoc")),
      valorDedutivel: numberAt(document, "vDedutivelRedutivel"),
      valorDeducao: numberAt(document, "vDeducaoReducao"),
    })),
  };
}

function taxesIn(note: XmlRead, declaration: XmlRead, total: number): NfseJson {
  const taxes = at(declaration, "valores.trib");
  const contributions = at(taxes, "tribFed.piscofins");
  // Completes a path below totTrib: burden("vTotTrib.vTotTribFed") reads
  // "totTrib.vTotTrib.vTotTribFed". Amounts and percentages sit in separate branches, and both are
  // read.
  const burden = (name: string) => numberAt(taxes, `totTrib.${name}`);
  // ISS and the total retained come from the outer note, the federal taxes from the declaration.
  // If the note has no net amount, or it is zero, the total from readNote takes its place.
  return {
    impostos: {
      issValor: numberAt(note, "valores.vISSQN"),
      issBase: numberAt(note, "valores.vBC"),
      issAliquota: numberAt(note, "valores.pAliqAplic"),
      issReter: textAt(taxes, "tribMun.tpRetISSQN") === "2",
      valorPis: numberAt(contributions, "vPis"),
      valorCofins: numberAt(contributions, "vCofins"),
      valorInss: numberAt(taxes, "tribFed.vRetCP"),
      valorIr: numberAt(taxes, "tribFed.vRetIRRF"),
      valorCsll: numberAt(taxes, "tribFed.vRetCSLL"),
      valorRetido: numberAt(note, "valores.vTotalRet"),
      valorLiquido: numberAt(note, "valores.vLiq") || total,
    },
    pisCofins: {
      cst: textAt(contributions, "CST"),
      baseCalculo: numberAt(contributions, "vBCPisCofins"),
      aliquotaPis: numberAt(contributions, "pAliqPis"),
      aliquotaCofins: numberAt(contributions, "pAliqCofins"),
      tipoRetencao: textAt(contributions, "tpRetPisCofins"),
    },
    totalTributos: {
      valorFederal: burden("vTotTrib.vTotTribFed"),
      valorEstadual: burden("vTotTrib.vTotTribEst"),
      valorMunicipal: burden("vTotTrib.vTotTribMun"),
      percentualFederal: burden("pTotTrib.pTotTribFed"),
      percentualEstadual: burden("pTotTrib.pTotTribEst"),
      percentualMunicipal: burden("pTotTrib.pTotTribMun"),
    },
  };
}

export function readNote(context: Context, note: XmlRead): NfseJson {
  // The declaration is nested in the note. Helpers that also need results such as the ISS or the
  // net amount get both.
  const declaration = at(note, "DPS.infDPS");
  const tomador = customerIn(context, at(declaration, "toma"));
  const item = itemIn(note, declaration);
  // Only the unconditional discount lowers the total. A service of 1000 with 100 unconditional and
  // 50 conditional gives 900, and the 50 is stored separately.
  const total = sum([item.total, -item.descontoIncondicional!]);
  // The spreads are shallow, and the helpers return different top-level keys, so their order
  // doesn't matter now. A helper that returned a key of another one, such as impostos, would
  // replace that whole object instead of merging with it.
  return {
    ...identityIn(note, declaration),
    ...regimeIn(declaration),
    tomador,
    semTomador: !tomador,
    ...serviceIn(context, declaration),
    ...municipalIn(declaration),
    subtotal: item.total,
    descontoIncondicional: item.descontoIncondicional,
    descontoCondicional: numberAt(declaration, "valores.vDescCondIncond.vDescCond"),
    total,
    servicos: [item],
    deducoes: deductionsIn(declaration),
    ...taxesIn(note, declaration, total),
    ...reformIn(context, declaration),
  };
}
