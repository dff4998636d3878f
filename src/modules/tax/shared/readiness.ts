/** What a company still lacks before it can issue NFS-e or NFC-e, and the message by which its accountant confirms the data. */
import type { ConfigJson } from "#schema/config/config_pb.js";
import { simplesAssessments, taxRegimes } from "../../../core/config/taxRegimes.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";

/** "nfse", or "nfce" and everything else. */
export type DocumentKind = string;

/**
 * The impostos items stand in two places of the checklist, so group by this key and not by
 * neighbouring items.
 */
export type StepKey = "empresa" | "certificado" | "impostos" | "prefeitura" | "servico" | "sefaz";

export interface ChecklistItem {
  passo: StepKey;
  /**
   * For the certificate it changes with the state and the date, so it is no stable key.
   */
  texto: string;
  ok: boolean;
}

/**
 * The checklist ignores cnpj; the message reads only cnpj, exigeUsuario and exigeSenha.
 */
export interface ReadinessOptions {
  hoje?: Date;
  /** "nao_suportado": the system does not serve the city. */
  provedor?: string;
  exigeUsuario?: boolean;
  exigeSenha?: boolean;
  /** Services without a code of their own. */
  servicosSemCodigo?: number;
  /** As the message names it. */
  cnpj?: string;
}

const MISSING = "(não informado)";

/**
 * 0 and false count as filled, so the ISS rate is tested with > 0 instead.
 */
const isFilled = (value: unknown): boolean => value !== null && value !== undefined && value !== "";
/**
 * Number() lets 2 and "2" match alike; an undefined value becomes NaN and matches neither 2 nor 3.
 */
const isOneOf = (value: unknown, ...values: number[]) => values.includes(Number(value));

export function situacaoCertificado({ dfe = {} }: ConfigJson, hoje = new Date()): { ok: boolean; texto: string } {
  const { arquivoNome, validade } = dfe.certificado ?? {};
  if (!arquivoNome || !validade) return { ok: false, texto: "Certificado digital A1" };
  const until = new Date(validade);
  // The day is that of the local time zone: 2027-01-01T00:00:00Z reads 31/12/2026 in Brasília.
  const day = until.toLocaleDateString("pt-BR");
  // Compares moments, not days: a certificate that ends at noon is expired a second later, and one
  // that ends exactly now still passes.
  if (until < hoje) return { ok: false, texto: `Certificado digital vencido em ${day}` };
  return { ok: true, texto: `Certificado digital válido até ${day}` };
}

/** In the Simples the city's tax has a rate of its own only where it is assessed apart. */
const paysIss = ({ dfe = {} }: ConfigJson): boolean =>
  dfe.regimeTributario === "NORMAL" ||
  (dfe.regimeTributario === "SIMPLES" && isOneOf(dfe.nfseConfig?.regApTribSn, 2, 3));

const hasAddress = ({ endCep, endEndereco, endNumero, endBairro, endCidade, endCidadeCodigo, endUf }: ConfigJson) =>
  [endCep, endEndereco, endNumero, endBairro, endCidade, endCidadeCodigo, endUf].every(isFilled);

function hasServiceCode({ dfe = {} }: ConfigJson, servicosSemCodigo: number): boolean {
  const { codigoServicoCodigo, cnaeCodigo, codigoNbs } = dfe.nfseConfig?.servicoPadrao ?? {};
  // Without a default code, no service may lack its own: a count of 0 passes, 1 fails. With a
  // default code the count no longer matters, but its CNAE and NBS must be whole.
  if (!codigoServicoCodigo) return servicosSemCodigo === 0;
  return onlyNumber(cnaeCodigo).length === 7 && onlyNumber(codigoNbs).length === 9;
}

/**
 * Returns passed items as well as failed ones, so a caller that wants what is missing filters by
 * ok. Items that do not concern the kind of document or the city are left out altogether.
 */
export function conferenciaEmissao(
  config: ConfigJson,
  tipo: DocumentKind,
  options: ReadinessOptions = {},
): ChecklistItem[] {
  const { hoje, provedor, exigeUsuario, exigeSenha, servicosSemCodigo = 0 } = options;
  const { dfe = {} } = config;
  const { nfseConfig = {}, nfceConfig = {} } = dfe;
  const isNfse = tipo === "nfse";
  const certificado = situacaoCertificado(config, hoje);
  // The last flag decides whether a row is listed, ok whether it passes; both are worked out for
  // each row. The row on the city being served has ok fixed at false: it appears only as an
  // obstacle, and not for a company in the Simples.
  const items: [passo: StepKey, texto: string, ok: boolean, isAsked: boolean][] = [
    // A CNPJ may hold letters.
    ["empresa", "CNPJ", onlyCpfCnpj(config.cpfCnpj).length === 14, true],
    ["empresa", "Razão social", isFilled(config.nome), true],
    ["empresa", "Endereço completo, com o município", hasAddress(config), true],
    ["empresa", "Inscrição municipal", isFilled(config.im), isNfse],
    ["empresa", "CNAE principal", onlyNumber(dfe.cnaePrincipal?.codigo).length === 7, isNfse],
    ["empresa", "Inscrição estadual", isFilled(config.ie), !isNfse],
    ["certificado", certificado.texto, certificado.ok, true],
    ["impostos", "Regime tributário", isFilled(dfe.regimeTributario), true],
    ["impostos", "Alíquota do ISS", Number(nfseConfig.iss) > 0, isNfse && paysIss(config)],
    [
      "prefeitura",
      "Prefeitura do município atendida pelo sistema",
      false,
      isNfse && provedor === "nao_suportado" && dfe.regimeTributario !== "SIMPLES",
    ],
    [
      "prefeitura",
      "Usuário do webservice da prefeitura",
      isFilled(nfseConfig.webserviceUsuario),
      isNfse && Boolean(exigeUsuario),
    ],
    [
      "prefeitura",
      "Senha do webservice da prefeitura",
      nfseConfig.webserviceSenhaCadastrada === true || isFilled(nfseConfig.webserviceSenha),
      isNfse && Boolean(exigeSenha),
    ],
    ["servico", "Código de serviço padrão, com CNAE e NBS", hasServiceCode(config, servicosSemCodigo), isNfse],
    ["impostos", "Tributação padrão dos produtos", isFilled(dfe.tributacaoId), !isNfse],
    ["sefaz", "CSC e ID do token da NFC-e", nfceConfig.cscCadastrado === true || isFilled(nfceConfig.csc), !isNfse],
  ];
  return items.filter(([, , , isAsked]) => isAsked).map(([passo, texto, ok]) => ({ passo, texto, ok }));
}

/** "123456789" as "1.2345.67.89". */
const nbsText = (code?: string) => onlyNumber(code).replace(/^(\d)(\d{4})(\d{2})(\d{2})$/, "$1.$2.$3.$4");
/**
 * 2.5 becomes "2,5". A rate that is 0, negative or missing becomes empty, which the message then
 * shows as not informed.
 */
const percentText = (value: unknown) =>
  Number(value) > 0 ? Number(value).toLocaleString("pt-BR", { maximumFractionDigits: 4 }) : "";
const yesNo = (value?: boolean) => (value === true ? "Sim" : "Não");
const SHOWS_REFORM = "Destacar IBS e CBS na nota (opcional no Simples até 2026)";

/**
 * Gathers the lines first and numbers them at the end, so that a question left out leaves no gap
 * in the count. Any kind but "nfse" gets the text for NFC-e.
 */
export function mensagemContador(
  config: ConfigJson,
  tipo: DocumentKind,
  { cnpj, exigeUsuario, exigeSenha }: ReadinessOptions = {},
): string {
  const { dfe = {}, nome } = config;
  const { nfseConfig = {}, nfceConfig = {} } = dfe;
  const isSimples = dfe.regimeTributario === "SIMPLES";
  const lines: string[] = [];
  const ask = (label: string, value: unknown) => lines.push(`${label}: ${isFilled(value) ? String(value) : MISSING}`);

  ask("Regime tributário", taxRegimes.find(({ value }) => value === dfe.regimeTributario)?.text);
  if (tipo === "nfse") {
    const {
      codigoServicoCodigo: code,
      codigoServicoNome: name,
      cnaeCodigo,
      codigoNbs,
    } = nfseConfig.servicoPadrao ?? {};
    if (isSimples) {
      ask(
        "Como o Simples é apurado",
        simplesAssessments.find(({ value }) => value === Number(nfseConfig.regApTribSn))?.text,
      );
      ask("Alíquota do Simples Nacional (%)", percentText(nfseConfig.aliquotaSimplesNacional));
      ask(SHOWS_REFORM, yesNo(dfe.destacaIbsCbs));
    }
    ask("Inscrição municipal", config.im);
    ask("Código de serviço (item da lista da LC 116)", code && (name ? `${code} - ${name}` : code));
    ask("CNAE do serviço", onlyNumber(cnaeCodigo));
    // 115013000 is shown as 1.1501.30.00; a code of another length keeps its bare digits.
    ask("NBS do serviço", nbsText(codigoNbs));
    if (paysIss(config)) ask("Alíquota do ISS (%)", percentText(nfseConfig.iss));
    // One question covers both, even if just one is demanded; the checklist lists them apart.
    if (exigeUsuario || exigeSenha) {
      lines.push("A prefeitura exige usuário e senha do webservice: você tem esse acesso ou sabe onde cadastrar?");
    }
  } else {
    ask("Inscrição estadual", config.ie);
    ask("Tributação padrão dos produtos (CST ou CSOSN)", dfe.tributacaoNome);
    if (isSimples) ask(SHOWS_REFORM, yesNo(dfe.destacaIbsCbs));
    // Says that the CSC is there and leaves its value out of the message.
    ask(
      "CSC e ID do token da NFC-e (gerados no portal da SEFAZ do estado)",
      nfceConfig.cscCadastrado === true || isFilled(nfceConfig.csc) ? "já cadastrados" : "",
    );
  }

  const accountant = dfe.contador?.nome;
  const document = tipo === "nfse" ? "NFS-e (nota fiscal de serviço)" : "NFC-e (cupom fiscal eletrônico)";
  // Absent parts drop out: name and CNPJ are joined by a comma, and with neither the sentence
  // loses its " da " too. The CNPJ comes from the options, not from config.cpfCnpj.
  const company = [nome, cnpj && `CNPJ ${cnpj}`].filter(Boolean).join(", ");
  return [
    accountant ? `Olá, ${accountant}!` : "Olá!",
    "",
    `Estou configurando a emissão de ${document}${company ? ` da ${company}` : ""} e preciso que você confirme estes dados:`,
    "",
    ...lines.map((line, index) => `${index + 1}. ${line}`),
    "",
    "Se algum estiver errado, me passe o certo. Obrigado!",
  ].join("\n");
}
