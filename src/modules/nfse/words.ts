/** Choices on notes of services, in the words of people. */
import type {
  CodigoCancelamentoJson,
  NaturezaOperacaoJson,
  RegimeApuracaoSnJson,
  RegimeEspecialJson,
} from "#schema/nfse/nfse_pb.js";
import type { CodigoMotivoSubstituicaoJson, ImportaXmlModoAtualizacaoJson } from "#schema/nfse/service_pb.js";

/**
 * One entry of a list: a value and the Portuguese text for it. Where Value is a schema type, a
 * misspelled name does not compile.
 */
type Choice<Value> = { value: Value; text: string };

/**
 * The type checks each entry by itself, not the list as a whole: a name that the schema gains
 * later compiles without an entry here, so it has to be added by hand.
 */
export const naturezas: Choice<NaturezaOperacaoJson>[] = [
  { value: "NATUREZA_OPERACAO_TRIBUTACAO_NO_MUNICIPIO", text: "Tributação no município" },
  { value: "NATUREZA_OPERACAO_TRIBUTACAO_FORA_DO_MUNICIPIO", text: "Tributação fora do município" },
  { value: "NATUREZA_OPERACAO_ISENCAO", text: "Isenção" },
  { value: "NATUREZA_OPERACAO_IMUNE", text: "Imune" },
  { value: "NATUREZA_OPERACAO_SUSPENSA_POR_DECISAO_JUDICIAL", text: "Suspensa por decisão judicial" },
  { value: "NATUREZA_OPERACAO_SUSPENSA_POR_PROCESSO_ADMINISTRATIVO", text: "Suspensa por processo administrativo" },
];

/**
 * "Nenhum" has a value of its own, so having no special regime is an entry like the others and not
 * a missing value.
 */
export const regimes: Choice<RegimeEspecialJson>[] = [
  { value: "REGIME_ESPECIAL_NAO_ESPECIFICADO", text: "Nenhum" },
  { value: "REGIME_ESPECIAL_MICROEMPRESA_MUNICIPAL", text: "Microempresa municipal" },
  { value: "REGIME_ESPECIAL_ESTIMATIVA", text: "Estimativa" },
  { value: "REGIME_ESPECIAL_SOCIEDADE_DE_PROFISSIONAIS", text: "Sociedade de profissionais" },
  { value: "REGIME_ESPECIAL_COOPERATIVA", text: "Cooperativa" },
  { value: "REGIME_ESPECIAL_MEI", text: "MEI" },
  { value: "REGIME_ESPECIAL_ME_EPP", text: "ME ou EPP do Simples Nacional" },
];

/**
 * The entries run from everything inside the Simples to everything outside it; the middle one
 * takes only the ISS out.
 */
export const apuracoes: Choice<RegimeApuracaoSnJson>[] = [
  { value: "REGIME_APURACAO_SN_COMPLETO", text: "Tudo pelo Simples" },
  { value: "REGIME_APURACAO_SN_ISSQN_FORA", text: "ISS fora do Simples" },
  { value: "REGIME_APURACAO_SN_TODOS_FORA", text: "Tudo fora do Simples" },
];

/**
 * These names belong to another enum than those of substituicoes, so the "Outros" of one list does
 * not fit where the other's is expected.
 */
export const cancelamentos: Choice<CodigoCancelamentoJson>[] = [
  { value: "CODIGO_CANCELAMENTO_ERRO_EMISSAO", text: "Erro na emissão" },
  { value: "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO", text: "Serviço não prestado" },
  { value: "CODIGO_CANCELAMENTO_OUTROS", text: "Outros" },
];

/**
 * The pairs are easy to swap: DESENQUADRAMENTO is leaving the Simples and ENQUADRAMENTO is
 * entering it; INCLUSAO is a benefit granted and EXCLUSAO one withdrawn.
 */
export const substituicoes: Choice<CodigoMotivoSubstituicaoJson>[] = [
  { value: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS", text: "Outros, como um dado errado" },
  { value: "CODIGO_MOTIVO_SUBSTITUICAO_REJEICAO_TOMADOR", text: "Recusada pelo tomador ou pelo intermediário" },
  { value: "CODIGO_MOTIVO_SUBSTITUICAO_DESENQUADRAMENTO_SIMPLES", text: "A empresa saiu do Simples Nacional" },
  { value: "CODIGO_MOTIVO_SUBSTITUICAO_ENQUADRAMENTO_SIMPLES", text: "A empresa entrou no Simples Nacional" },
  { value: "CODIGO_MOTIVO_SUBSTITUICAO_INCLUSAO_IMUNIDADE_ISENCAO", text: "Imunidade ou isenção concedida depois" },
  { value: "CODIGO_MOTIVO_SUBSTITUICAO_EXCLUSAO_IMUNIDADE_ISENCAO", text: "Imunidade ou isenção retirada depois" },
];

/** Money of others that only passes through the note. */
export const repasses: Choice<string>[] = [
  { value: "01", text: "Repasse entre imobiliárias" },
  { value: "02", text: "Repasse de agência de turismo" },
  { value: "03", text: "Publicidade: produção externa" },
  { value: "04", text: "Publicidade: mídia" },
  { value: "99", text: "Outros reembolsos e ressarcimentos" },
];

/** What a rent holds that pays no IBS and CBS. */
export const parcelas: Choice<string>[] = [
  { value: "01", text: "Tributos, como o IPTU" },
  { value: "02", text: "Emolumentos" },
  { value: "03", text: "Condomínio" },
  { value: "04", text: "Redutor social (imóvel residencial)" },
  { value: "99", text: "Outra parcela" },
];

/**
 * The codes are plain numbers, so the compiler accepts a wrong one. Zero is an entry too: a check
 * by truthiness would take "Não informada" for no choice at all.
 */
export const imunidades: Choice<number>[] = [
  { value: 0, text: "Não informada" },
  { value: 1, text: "União, estados e municípios, uns dos outros" },
  { value: 2, text: "Entidades religiosas e templos" },
  { value: 3, text: "Partidos, sindicatos, educação e assistência social" },
  { value: 4, text: "Livros, jornais, periódicos e o seu papel" },
  { value: 5, text: "Fonogramas e videofonogramas musicais" },
];

/**
 * Unlike imunidades and semNif, this list has no entry for 0, so a zero finds no text here.
 */
export const rodagens: Choice<number>[] = [
  { value: 1, text: "Simples" },
  { value: 2, text: "Dupla" },
];

/**
 * Look an entry up by equality, since 0 is falsy and still has its text.
 */
export const semNif: Choice<number>[] = [
  { value: 0, text: "Não informado" },
  { value: 1, text: "Dispensado" },
  { value: 2, text: "O país não exige" },
];

/**
 * The parentheses make this an array of choices with help; without them the [] would apply to the
 * help part alone.
 */
export const modos: (Choice<ImportaXmlModoAtualizacaoJson> & { help: string })[] = [
  {
    value: "IMPORTA_XML_MODO_MESCLAR",
    text: "Completar",
    help: "Das notas que já estão aqui, só o que falta é preenchido.",
  },
  {
    value: "IMPORTA_XML_MODO_SUBSTITUIR",
    text: "Substituir",
    help: "As notas que já estão aqui ficam como no arquivo.",
  },
  { value: "IMPORTA_XML_MODO_IGNORAR", text: "Ignorar", help: "As notas que já estão aqui não mudam." },
];
