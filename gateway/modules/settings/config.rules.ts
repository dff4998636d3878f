/** A company's configuration. Its identity is stored only once, in the company's own record. */
import { getOption, type DescMessage } from "@bufbuild/protobuf";
import { limits, read_only } from "#schema/api/options_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema, ConfigService, type ConfigJson, type ConfigReadingJson } from "#schema/config/config_pb.js";
import type { CertificadoModelJson } from "#schema/config/fiscal_pb.js";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { completeConfig, newConfig } from "../../../src/core/config/model.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { withRates } from "../../../src/core/money/currencies.ts";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import { joinChanges } from "../../../src/core/services/bothChanged.ts";
import { demandPostable, settingsAccounts } from "../cash/shared/chart.ts";
import { tellRates } from "../cash/shared/rates.ts";
import { withNewDocument } from "../identity/shared/signupTraces.ts";
import { forOtherSeries, withNextNumbers } from "../nfe/shared/numbers.ts";
import { withNextRps } from "../nfse/shared/numbers.ts";
import { forAddress } from "../partner/shared/followed.ts";
import { withNextTransportNumbers } from "../transport/shared/numbers.ts";
import { installCertificate, sealedCertificate } from "./shared/installedCertificate.ts";
import { companyDocument } from "../../core/access/companies.ts";
import { enterOrg, type Context } from "../../core/context.ts";
import { closedBecause, MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { mapSecrets, readMessage, type Json, type JsonObject } from "../../core/protoJson.ts";
import { optionOf } from "../../core/options.ts";
import { sendMail } from "../../core/outbox.ts";
import { makeCode, spendCode } from "../../core/access/proofs.ts";
import { publish } from "../../core/realtime.ts";
import { rule } from "../../core/rules.ts";
import type { Version } from "../../core/store.ts";
import { seal, unseal } from "../../core/vault.ts";

/** Members that are in both the configuration and the company's record. */
const shared = [
  "cpfCnpj",
  "ie",
  "orgCodinome",
  "ramoAtividade",
  "telefone",
  "email",
  "endCep",
  "endEndereco",
  "endNumero",
  "endBairro",
  "endCidade",
  "endCidadeCodigo",
  "endUf",
] as const satisfies (keyof ConfigJson & keyof OrgJson)[];

const MAX_NAME = optionOf(ConfigSchema.field.nome, limits).maxLength;

const pick = (source: ConfigJson | OrgJson) => Object.fromEntries(shared.map((name) => [name, source[name] ?? ""]));

function withIdentity(config: ConfigJson, org: OrgJson): ConfigJson {
  const { name: nome = "", name2: nome2 = "", identification = "", logoLink: url = "", logoBase64: base64 = "" } = org;
  return { ...config, ...pick(org), nome, nome2, identification, logomarca: { ...config.logomarca, url, base64 } };
}

function orgWith(org: OrgJson, config: ConfigJson): OrgJson {
  const { nome: name, nome2: name2, logomarca, dfe } = config;
  return {
    ...org,
    ...pick(config),
    name,
    name2,
    logoLink: logomarca?.url ?? "",
    logoBase64: logomarca?.base64 ?? "",
    // A MEI is in the Simples Nacional, too.
    simples: dfe?.regimeTributario ? dfe.regimeTributario !== "NORMAL" : org.simples,
  };
}

/** Support contacts of the company's reseller; a reseller gets its own. */
function supportOf(org: OrgJson, context: Context): ConfigJson["licenca"] {
  const reseller = org.revenda ? org : org.revendaId ? context.orgs.find(org.revendaId) : undefined;
  if (!reseller?.revenda) return undefined;
  const { chatJavascriptCode = "", supportInfo: dadosSuporte = "" } = reseller.revenda;
  // The chat's script runs in the client's pages: not while the reseller is blocked.
  return { chatJavascriptCode: closedBecause(reseller) ? "" : chatJavascriptCode, dadosSuporte };
}

/** Removes secrets, and adds flags for screens that must know whether one is set. */
function withFlags(config: ConfigJson): ConfigJson {
  const { dfe, smtp } = config;
  return {
    ...config,
    ...(smtp && { smtp: { ...smtp, passwordCadastrada: Boolean(smtp.password) } }),
    ...(dfe && {
      dfe: {
        ...dfe,
        ...(dfe.nfceConfig && { nfceConfig: { ...dfe.nfceConfig, cscCadastrado: Boolean(dfe.nfceConfig.csc) } }),
        ...(dfe.nfseConfig && {
          nfseConfig: { ...dfe.nfseConfig, webserviceSenhaCadastrada: Boolean(dfe.nfseConfig.webserviceSenha) },
        }),
        ...(dfe.farmacia && { farmacia: { ...dfe.farmacia, sngpcSenhaCadastrada: Boolean(dfe.farmacia.sngpcSenha) } }),
      },
    }),
  };
}

const firstConfig = () => readMessage(ConfigSchema, newConfig()) as ConfigJson;

const storedConfig = (context: Context, orgId: string): ConfigJson =>
  context.records(ConfigSchema, orgId).find(orgId) ?? firstConfig();

/** Adds the next numbers of fiscal documents. */
const withComingNumbers = (context: Context, dfe: NonNullable<ConfigJson["dfe"]>, orgId = context.orgId) =>
  withNextTransportNumbers(context, withNextRps(context, withNextNumbers(context, dfe, orgId), orgId), orgId);

/** The configuration with the company's identity, and its tax regime as given when it was created. */
function wholeConfig(config: ConfigJson, org: OrgJson): ConfigJson {
  const regimeTributario = config.dfe?.regimeTributario || (org.simples ? "SIMPLES" : undefined);
  return withIdentity({ ...config, dfe: config.dfe && { ...config.dfe, regimeTributario } }, org);
}

/** Shows what the settings refer to under its present name. */
function withNames(context: Context, { vendas = {}, dfe = {}, ...config }: ConfigJson, orgId: string): ConfigJson {
  type Named = typeof PlanoContaSchema | typeof CentroCustoSchema | typeof TributacaoSchema;
  const nameIn = (desc: Named, id = "", known = "") => context.records(desc, orgId).find(id)?.nome ?? known;
  const accounts = settingsAccounts.map((member) => {
    const name = member.replace("Id", "Nome") as keyof typeof vendas;
    return [name, nameIn(PlanoContaSchema, vendas[member], vendas[name] as string | undefined)];
  });
  const centroCustoNome = nameIn(CentroCustoSchema, vendas.centroCustoId, vendas.centroCustoNome);
  const tributacaoNome = nameIn(TributacaoSchema, dfe.tributacaoId, dfe.tributacaoNome);
  return {
    ...config,
    vendas: { ...vendas, ...Object.fromEntries(accounts), centroCustoNome },
    dfe: { ...dfe, tributacaoNome },
  };
}

const numbered = ["nfeConfig", "nfceConfig", "nfseConfig", "cteConfig", "mdfeConfig"] as const;

function configOf(context: Context, orgId = context.orgId): ConfigJson {
  const org = context.orgs.get(orgId);
  const config = wholeConfig(storedConfig(context, orgId), org);
  const dfe = config.dfe && withComingNumbers(context, config.dfe, orgId);
  const nextNumbers = Object.fromEntries(numbered.map((name) => [name, Number(dfe?.[name]?.proximoNumero ?? 0)]));
  const versionOf = ({ typeName }: DescMessage, owner: string) =>
    context.store.versions(typeName, owner, orgId, 1)[0]?.version;
  const reading = {
    configVersion: versionOf(ConfigSchema, orgId),
    orgVersion: versionOf(OrgSchema, ""),
    nextNumbers,
  };
  return withFlags({
    ...withNames(context, { ...config, dfe }, orgId),
    id: orgId,
    licenca: supportOf(org, context),
    reading,
  });
}

/** The configuration as a page has read it. */
function configAt(context: Context, { configVersion, orgVersion, nextNumbers = {} }: ConfigReadingJson): ConfigJson {
  const { orgId } = context;
  const versionIn = (versions: Version[], wanted?: number) => versions.find(({ version }) => version === wanted)?.data;
  const config = versionIn(context.records(ConfigSchema).versions(orgId), configVersion) ?? firstConfig();
  const org = versionIn(context.orgs.versions(orgId), orgVersion) ?? context.orgs.get(orgId);
  const read = completeConfig(structuredClone(wholeConfig(config, org)));
  for (const name of numbered) read.dfe[name].proximoNumero = nextNumbers[name];
  return read;
}

/** Merges the sent configuration with what others have changed since the page read it. Where both changed the same, the later change wins. */
function withOthersChanges(context: Context, sent: ConfigJson): ConfigJson {
  if (!sent.reading) return sent;
  const now = wholeConfig(storedConfig(context, context.orgId), context.orgs.get(context.orgId));
  const dfe = now.dfe && withComingNumbers(context, now.dfe);
  return joinChanges(configAt(context, sent.reading), sent, completeConfig(structuredClone({ ...now, dfe })));
}

/** Merges the sent configuration into the stored one: unknown sections, and members that only the gateway sets, stay. */
function mergeSections(desc: DescMessage, stored: JsonObject, arrived: JsonObject): JsonObject {
  const merged = { ...arrived };
  for (const field of desc.fields) {
    const name = field.jsonName;
    const [before, after] = [stored[name], arrived[name]];
    if (getOption(field, read_only) || after === undefined) merged[name] = before;
    else if (field.fieldKind === "message" && !field.message.typeName.startsWith("google.")) {
      merged[name] = mergeSections(field.message, (before ?? {}) as JsonObject, after as JsonObject);
    }
  }
  return merged;
}

const CODE_MINUTES = 10;

function takeCertificate(
  context: Context,
  { arquivoNome, conteudoUpload = "", senha = "" }: CertificadoModelJson,
  cpfCnpj: string | undefined,
): CertificadoModelJson {
  // Support users must not replace the certificate: theirs would outlast their access.
  if (context.support) throw forbidden("O suporte não pode trocar o certificado da empresa.");
  if (!senha.trim()) throw invalid("Informe a senha do certificado.", "config.dfe.certificado.senha");
  const file = Buffer.from(conteudoUpload.replace(/^data:[^,]*,/, ""), "base64");
  const { owner, ownerDocument, validUntil } = installCertificate(context, file, senha, cpfCnpj);
  return { arquivoNome, validade: validUntil.toISOString(), titular: owner, titularCnpj: ownerDocument };
}

rule(ConfigService.method.get, (_request, context) => ({ config: configOf(context) }));

rule(ConfigService.method.getOfOrg, ({ orgId = "" }, context) => {
  if (context.orgId === MAKER && orgId !== MAKER) context.demand("sistema.config.consulta");
  else enterOrg(context.store, context.user, orgId);
  return { config: configOf(context, orgId) };
});

rule(ConfigService.method.set, ({ config, acceptsReview = false }, context) => {
  if (!config) throw invalid("A chamada não traz a configuração.", "config");
  const { orgId, store } = context;
  // Refuse data from a page that was opened in another company.
  if (config.id && config.id !== orgId)
    throw invalid("Esta configuração é de outra empresa. Recarregue a página.", "config.id");
  return context.transaction(() => {
    const records = context.records(ConfigSchema);
    const stored = storedConfig(context, orgId);
    const sealed = mapSecrets(
      ConfigSchema,
      config as JsonObject,
      (secret?: Json) => secret && seal(store, "settings", String(secret)),
    );
    const joined = withOthersChanges(context, sealed) as JsonObject;
    const next = mergeSections(ConfigSchema, stored as JsonObject, joined) as ConfigJson;
    const org = context.orgs.get(orgId);
    const isOtherDocument = onlyCpfCnpj(next.cpfCnpj) !== onlyCpfCnpj(org.cpfCnpj);
    if (isOtherDocument) next.cpfCnpj = companyDocument(next.cpfCnpj, "config.cpfCnpj");
    const upload = config.dfe?.certificado;
    const certificado = upload?.conteudoUpload
      ? takeCertificate(context, upload, next.cpfCnpj)
      : stored.dfe?.certificado;
    for (const member of settingsAccounts)
      if (next.vendas?.[member] !== stored.vendas?.[member])
        demandPostable(context, next.vendas?.[member], `config.vendas.${member}`);
    // A new address ends the accountant's invitation and access.
    const { contador } = next.dfe ?? {};
    if (contador) next.dfe = { ...next.dfe, contador: { ...contador, acompanhamento: forAddress(stored, contador) } };
    const cotacoes = withRates(stored.geral?.cotacoes, config.geral?.cotacoes);
    const isNewRate = JSON.stringify(cotacoes) !== JSON.stringify(stored.geral?.cotacoes ?? []);
    if (next.geral) next.geral = { ...next.geral, cotacoes };
    next.dfe = { ...forOtherSeries(next.dfe ?? {}, withComingNumbers(context, stored.dfe ?? {})), certificado };
    // The name from the sign-up may be longer than allowed here; the company's record keeps the whole.
    const kept = next.nome === org.name ? { ...next, nome: next.nome?.slice(0, MAX_NAME) } : next;
    if (records.find(orgId)) records.update(orgId, kept);
    else records.create(kept, orgId);
    const changed = orgWith(org, next);
    context.orgs.update(orgId, isOtherDocument ? withNewDocument(context, changed, acceptsReview) : changed);
    if (isNewRate) tellRates(context);
    context.afterwards(() => publish(channelAddress("settings", { org: orgId }), "changed", {}));
    return { config: configOf(context) };
  });
});

const codeSubject = ({ orgId, user }: Context) => `${orgId} ${user.id}`;

function installedFile(context: Context): string {
  // Support users must not download the certificate, with which they could sign for the company later.
  if (context.support) throw forbidden("O suporte não pode baixar o certificado da empresa.");
  const file = sealedCertificate(context);
  if (!file) throw notFound("A empresa ainda não tem um certificado instalado.");
  return file;
}

rule(ConfigService.method.requestCertificateDownload, (_request, context) => {
  installedFile(context);
  const to = context.user.email!;
  sendMail(context, {
    to,
    subject: "Código para baixar o certificado digital",
    text:
      `Use este código para baixar o certificado A1 de ${context.orgs.get(context.orgId).name}. Ele vale por ${CODE_MINUTES} minutos.` +
      "\n\nSe não foi você que pediu, não passe o código a ninguém e troque a sua senha.",
    code: makeCode(context.store, "certificate", codeSubject(context), CODE_MINUTES),
  });
  return { sentTo: to, expiresInMinutes: CODE_MINUTES };
});

rule(ConfigService.method.downloadCertificate, ({ code = "" }, context) => {
  const sealed = installedFile(context);
  spendCode(context.store, "certificate", codeSubject(context), code);
  return {
    fileName: configOf(context).dfe?.certificado?.arquivoNome,
    content: unseal(context.store, "certificate", sealed),
  };
});
