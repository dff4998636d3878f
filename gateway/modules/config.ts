/** A company's configuration. Its identity stands in the company's own record, so that there is one truth. */
import { getOption, type DescMessage } from "@bufbuild/protobuf";
import { read_only } from "#schema/api/options_pb.js";
import { ConfigSchema, ConfigService, type ConfigJson } from "#schema/config/config_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { newConfig } from "../../src/core/config/model.ts";
import { enterOrg, MAKER, type Context } from "../context.ts";
import { invalid } from "../errors.ts";
import { readMessage, type JsonObject } from "../messages.ts";
import { rule } from "../rules.ts";

/** Members that the configuration and the company's record have in common. */
const shared = [
  "cpfCnpj", "ie", "orgCodinome", "ramoAtividade", "telefone", "email",
  "endCep", "endEndereco", "endNumero", "endBairro", "endCidade", "endCidadeCodigo", "endUf",
] as const satisfies (keyof ConfigJson & keyof OrgJson)[];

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
    simples: dfe?.regimeTributario ? dfe.regimeTributario === "SIMPLES" : org.simples,
  };
}

/** The support that the company's reseller offers; a reseller sees its own. */
function supportOf(org: OrgJson, context: Context): ConfigJson["licenca"] {
  const { revenda } = org.revenda ? org : ((org.revendaId && context.orgs.find(org.revendaId)) || {});
  return revenda && { chatJavascriptCode: revenda.chatJavascriptCode ?? "", dadosSuporte: revenda.supportInfo ?? "" };
}

/** Secrets never leave; where a screen must know that one is there, a flag of its own says so. */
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

const storedConfig = (context: Context, orgId: string): ConfigJson =>
  context.records(ConfigSchema, orgId).find(orgId) ?? (readMessage(ConfigSchema, newConfig()) as ConfigJson);

export function configOf(context: Context, orgId = context.orgId): ConfigJson {
  const org = context.orgs.get(orgId);
  return withFlags({ ...withIdentity(storedConfig(context, orgId), org), id: orgId, licenca: supportOf(org, context) });
}

/** What is stored, with what arrives: a section that the caller does not know stays, and so does what only we write. */
export function mergeSections(desc: DescMessage, stored: JsonObject, arrived: JsonObject): JsonObject {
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

rule(ConfigService.method.get, (_request, context) => ({ config: configOf(context) }));

rule(ConfigService.method.getOfOrg, ({ orgId = "" }, context) => {
  if (context.orgId !== MAKER) enterOrg(context.store, context.user, orgId);
  return { config: configOf(context, orgId) };
});

rule(ConfigService.method.set, ({ config }, context) => {
  if (!config) throw invalid("A chamada não traz a configuração.", "config");
  const { orgId } = context;
  // A page that was opened in another company must not write its data into this one.
  if (config.id && config.id !== orgId) throw invalid("Esta configuração é de outra empresa. Recarregue a página.", "config.id");
  return context.transaction(() => {
    const records = context.records(ConfigSchema);
    const next = mergeSections(ConfigSchema, storedConfig(context, orgId) as JsonObject, config as JsonObject) as ConfigJson;
    if (records.find(orgId)) records.update(orgId, next);
    else records.create(next, orgId);
    context.orgs.update(orgId, orgWith(context.orgs.get(orgId), next));
    return { config: configOf(context) };
  });
});
