/** Checks whether a note of services is complete, with messages for the user, before a number is used. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { obstaclesOf } from "../../../src/modules/nfse/shared/obstacles.ts";
import { owesIss } from "../../../src/modules/nfse/shared/rules.ts";
import type { Context } from "../../core/context.ts";
import type { Issuer } from "../nfe/shared/issuer.ts";
import { cancelledSales } from "../nfe/shared/orders.ts";
import { missingOf } from "../nfe/shared/anyDocument.ts";
import { BRAZIL } from "./document.ts";
import { cityOfProperty, hasLease, isIdentified, isLease, leaseFaults, unitsOf } from "./property.ts";
import { supportedCity } from "./shared/cityHall.ts";
import { notedElsewhere } from "./shared/orders.ts";
import { hasPlace, isEvent, lacksPlace } from "./shared/works.ts";
import { goneProfiles, missingRates } from "./taxes.ts";

function customerFaults({ tomador = {}, semTomador, impostos }: NfseJson): (string | false)[] {
  if (semTomador)
    return [
      Boolean(impostos?.issReter) && "Sem tomador, ninguém retém o ISS. Informe o tomador, ou desmarque a retenção.",
    ];
  const document = onlyCpfCnpj(tomador.cpfCnpj);
  const isAbroad = Boolean(tomador.codigoPais) && tomador.codigoPais !== "1058";
  const { endereco = {} } = tomador;
  const gaps = missingOf({ endereço: endereco.logradouro, CEP: endereco.cep, cidade: endereco.codigoMunicipio });
  // Consumers need no address, but an incomplete one is refused.
  const isHalf = Boolean(endereco.logradouro || endereco.cep) && Boolean(gaps) && !isAbroad;
  return [
    !tomador.nome && "Escolha o tomador do serviço, ou marque que a nota não tem tomador.",
    Boolean(tomador.nome) &&
      !isAbroad &&
      !(isValidCnpj(document) || isValidCpf(document)) &&
      (document
        ? "O CPF ou CNPJ do tomador não é válido."
        : "Falta o CPF ou CNPJ do tomador. Se o cliente não informou, marque na nota que ela não tem tomador."),
    Boolean(endereco.cep) &&
      !isAbroad &&
      onlyNumber(endereco.cep).length !== 8 &&
      `O CEP do tomador (${endereco.cep}) não tem 8 dígitos.`,
    isHalf && `O endereço do tomador está incompleto. Falta: ${gaps}.`,
  ];
}

/** A property needs its city, and its number or address. */
function propertyFaults(note: NfseJson): (string | false)[] {
  const property = note.ibscbs?.imovel ?? {};
  const units = unitsOf(property);
  const isLet = isLease(note);
  if (!units.length && !isLet) return [];
  return [
    !cityOfProperty(property) && "Falta a cidade do imóvel.",
    !units.length && "Falta dizer qual é o imóvel: a inscrição imobiliária, o CIB ou o endereço.",
    ...units.flatMap(({ inscImobFisc, cCib, endereco = {}, ajustesBc = [] }, index) => {
      const name = units.length > 1 ? `Unidade ${index + 1} do imóvel` : "Imóvel";
      const hasAddress = Boolean(endereco.logradouro && endereco.bairro && onlyNumber(endereco.cep).length === 8);
      return [
        !isIdentified({ inscImobFisc, cCib, endereco }) &&
          `${name}: falta a inscrição imobiliária, o CIB ou o endereço.`,
        isIdentified({ inscImobFisc, cCib, endereco }) &&
          !cCib &&
          !hasAddress &&
          `${name}: sem o CIB, a nota precisa do endereço com CEP, rua e bairro.`,
        ...ajustesBc.map(({ tipo, descricao, valor }, place) => {
          const gaps = missingOf({ tipo, valor: toCents(valor) > 0, descrição: tipo !== "99" || descricao });
          return Boolean(gaps) && `${name}, parcela ${place + 1} fora do IBS e da CBS: falta ${gaps}.`;
        }),
      ];
    }),
    ...(isLet ? leaseFaults(note) : []),
  ];
}

/** Reports incomplete groups, which the document would silently leave out. */
function reformFaults(note: NfseJson): (string | false)[] {
  const { ibsCbsHabilitado, ibscbs = {} } = note;
  const { adquirente = {}, bemMovel = {}, valores = {}, imovel = {} } = ibscbs;
  if (!ibsCbsHabilitado) {
    const typed = {
      adquirente: adquirente.nome,
      "bem móvel": bemMovel.descricao,
      imóvel: unitsOf(imovel).length || hasLease(imovel),
      "reembolsos e repasses": valores.gReeRepRes?.documentos?.length,
    };
    const names = Object.entries(typed).flatMap(([name, value]) => (value ? [name] : []));
    return [
      names.length > 0 &&
        `Esta nota não destaca IBS e CBS, e por isso não leva: ${new Intl.ListFormat("pt-BR").format(names)}. Marque “Destacar IBS e CBS”, ou tire esses dados.`,
    ];
  }
  const document = onlyCpfCnpj(adquirente.cnpj || adquirente.cpf);
  const regular = valores.trib?.gTribRegular ?? {};
  return [
    Boolean(document || adquirente.nif) && !adquirente.nome && "Falta o nome do adquirente, nos dados de IBS e CBS.",
    Boolean(document) &&
      !(isValidCnpj(document) || isValidCpf(document)) &&
      "O CPF ou CNPJ do adquirente não é válido.",
    Boolean(adquirente.nif) &&
      !document &&
      Boolean(adquirente.endereco?.logradouro) &&
      (adquirente.codigoPais || BRAZIL) === BRAZIL &&
      "Falta o código do país do adquirente, que tem número fiscal no exterior.",
    Boolean(regular.cstReg) &&
      !regular.cClassTribReg &&
      "Falta a classificação tributária regular, nos dados de IBS e CBS.",
    Boolean(bemMovel.ncm) !== Boolean(bemMovel.descricao) &&
      `Falta ${bemMovel.ncm ? "a descrição" : "o NCM"} do bem móvel, nos dados de IBS e CBS.`,
    ...(valores.gReeRepRes?.documentos ?? []).map(({ chave, descricao, dataEmissao, valor }, index) => {
      const gaps = missingOf({
        "número ou chave": chave,
        descrição: descricao,
        emissão: dataEmissao,
        valor: toCents(valor) > 0,
      });
      return Boolean(gaps) && `Reembolso ou repasse ${index + 1}: falta ${gaps}.`;
    }),
    ...propertyFaults(note),
  ];
}

/** As `reformFaults`, for work, event, toll road, broker and deductions. */
function groupFaults(note: NfseJson): (string | false)[] {
  const {
    construcaoCivil: work = {},
    atividadeEvento: event = {},
    exploracaoRodoviaria: toll = {},
    intermediario: broker = {},
    deducoes = {},
  } = note;
  const document = onlyCpfCnpj(broker.cpfCnpj);
  const eventGaps = missingOf({
    nome: event.nome,
    início: event.dataInicio,
    fim: event.dataFim,
    "identificação ou endereço": event.idEvento || event.endereco?.logradouro,
  });
  return [
    lacksPlace(note)
      ? 'Onde é a obra? No endereço do cliente: escolha a cidade dele em "Tributação e local do serviço". Em outro: informe o código (CNO), o CIB ou o endereço em "Obra, evento e pedágio".'
      : Boolean(work.inscricaoImobiliaria) &&
        !hasPlace(work) &&
        "A obra precisa do código (CNO), do CIB ou do endereço.",
    Boolean(
      isEvent(note.servicos?.[0]?.codigoTributacaoNacional) ||
      event.nome ||
      event.dataInicio ||
      event.dataFim ||
      event.idEvento ||
      event.endereco?.logradouro,
    ) &&
      Boolean(eventGaps) &&
      `O evento está incompleto. Falta: ${eventGaps}.`,
    Boolean(
      toll.categoriaVeiculo || toll.numeroEixos || toll.sentido || toll.codigoAcessoPedagio || toll.codigoContrato,
    ) &&
      !toll.placa &&
      "Falta a placa, nos dados do pedágio.",
    Boolean(document || broker.im || note.tributacaoMunicipal?.issRetidoPeloIntermediario) &&
      !broker.nome &&
      "Falta o nome do intermediário.",
    Boolean(broker.nome) &&
      !(isValidCnpj(document) || isValidCpf(document)) &&
      "O CPF ou CNPJ do intermediário não é válido.",
    Boolean(deducoes.documentos?.length) &&
      (note.servicos ?? []).some(({ impostos }) => toCents(impostos?.valorDeducoes) > 0) &&
      "As deduções da nota têm documentos. Tire o valor que está nos serviços, ou inclua o documento dele.",
    ...(deducoes.documentos ?? []).map(({ chave, numero, dataEmissao, valorDeducao }, index) => {
      const gaps = missingOf({
        "chave ou número": chave || numero,
        emissão: dataEmissao,
        "valor deduzido": toCents(valorDeducao) > 0,
      });
      return Boolean(gaps) && `Documento da dedução ${index + 1}: falta ${gaps}.`;
    }),
  ];
}

export function faultsOf(
  context: Context,
  note: NfseJson,
  issuer: Issuer,
  hasCertificate: boolean,
  city = supportedCity(context, issuer.cidadeCodigo),
): string[] {
  const { servicos = [], impostos = {} } = note;
  const settings = issuer.config.dfe?.nfseConfig;
  const codes = new Set(servicos.map(({ codigoTributacaoNacional = "" }) => codigoTributacaoNacional).filter(Boolean));
  const faults: (string | false | undefined)[] = [
    ...cancelledSales(context, note),
    ...notedElsewhere(context, note),
    ...goneProfiles(context, note),
    ...obstaclesOf({
      hasCertificate,
      cidade: issuer.cidade,
      cidadeCodigo: issuer.cidadeCodigo,
      city,
      hasUser: Boolean(settings?.webserviceUsuario),
      hasPassword: Boolean(settings?.webserviceSenha),
    }).map(({ text }) => text),
    dayOf(note.dataCompetencia || new Date()) > today() &&
      `A competência é ${dayText(dayOf(note.dataCompetencia!))}, um dia que ainda não chegou.`,
    !servicos.length && "A nota não tem serviços.",
    codes.size > 1 && `A NFS-e leva um só código de serviço, e esta tem ${codes.size}. Faça uma nota para cada código.`,
    Boolean(servicos.length) &&
      !(toCents(note.total) > 0) &&
      "O valor da nota precisa ser maior que zero. Confira os preços e os descontos.",
    toCents(impostos.valorLiquido) < 0 && "As retenções e os descontos passam do valor da nota.",
    Boolean(impostos.issReter) &&
      owesIss(note) &&
      !Number(impostos.issAliquota) &&
      "O ISS retido precisa de uma alíquota. Informe-a no serviço, ou nas configurações da NFS-e.",
    missingRates(note),
    ...customerFaults(note),
    ...groupFaults(note),
    ...reformFaults(note),
  ];
  servicos.forEach((item, index) => {
    const name = `Serviço ${index + 1} (${item.servicoNome || "sem nome"})`;
    faults.push(
      !item.servicoNome && `Serviço ${index + 1}: falta o nome.`,
      !item.codigoTributacaoNacional &&
        `${name}: falta o código de serviço. Escolha-o na nota, ou no cadastro do serviço.`,
      !(Number(item.quantidade) > 0) && `${name}: falta a quantidade.`,
    );
  });
  return faults.filter((fault): fault is string => Boolean(fault));
}
