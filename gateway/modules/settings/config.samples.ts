/*
 * Stores one settings record for each sample company it is run for, except the one whose id is
 * MAKER. The record starts from the defaults of newConfig, with limits and standard places laid
 * over its sales section. Its fiscal section comes from a helper that issues a new certificate,
 * installs it and copies owner and validity into the settings. Size "full" adds further values;
 * the record is stored under the company's id either way.
 */
import { randomBytes } from "node:crypto";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { type Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { seal } from "../../core/vault.ts";
import { FIRST_LIMITS, standardPlaces } from "../cash/shared/standardChart.ts";
import { issue, pack } from "./shared/certificateSamples.ts";
import { installCertificate } from "./shared/installedCertificate.ts";

export const after = ["accounts"];

/** Settings with which the sample companies can issue fiscal notes. */
function fiscalAccess(context: Context): ConfigJson["dfe"] {
  const { name = "", cpfCnpj, simples } = context.orgs.get(context.orgId);
  const password = randomBytes(9).toString("base64url");
  // NFD splits an accented letter into the letter and its mark, and the marks are then dropped:
  // "Empório" becomes "EMPORIO".
  const title = name.normalize("NFD").replace(/\p{M}/gu, "").toUpperCase();
  // The common name has the form "NAME:DOCUMENT", which factsOf splits at the last colon if 11 or
  // 14 word characters follow it.
  const { owner, ownerDocument, validUntil } = installCertificate(
    context,
    pack([issue({ name: `${title}:${cpfCnpj}` })], { password }),
    password,
  );
  return {
    regimeTributario: simples ? "SIMPLES" : "NORMAL",
    certificado: {
      arquivoNome: "certificado-a1.pfx",
      validade: validUntil.toISOString(),
      titular: owner,
      titularCnpj: ownerDocument,
    },
    nfseConfig: {
      ...newConfig().dfe!.nfseConfig,
      iss: simples ? 2 : 5,
      ...(simples && { regApTribSn: 1, aliquotaSimplesNacional: 6 }),
      servicoPadrao: {
        codigoServicoId: "000000000000000000140101",
        codigoServicoCodigo: "1401",
        codigoServicoNome: "Lubrificação, limpeza, revisão, conserto e manutenção de máquinas e aparelhos",
        cnaeCodigo: "3314719",
        codigoNbs: "120018900",
      },
    },
    nfceConfig: {
      ...newConfig().dfe!.nfceConfig,
      csc: seal(context.store, "settings", randomBytes(18).toString("hex").toUpperCase()),
      cscId: "000001",
    },
  };
}

const sample: Sample = (context, size) => {
  if (context.orgId === MAKER) return;
  const config = newConfig();
  // Later spreads win: standard places over first limits, and these over the defaults.
  const vendas = { ...config.vendas, ...FIRST_LIMITS, ...standardPlaces(context) };
  const access = fiscalAccess(context);
  const { name: nome } = context.orgs.get(context.orgId);
  if (size !== "full") {
    // This merge of dfe is shallow: nfseConfig and nfceConfig replace the default ones whole, so
    // fiscalAccess has to spread the defaults into them itself.
    context.records(ConfigSchema).create({ ...config, nome, vendas, dfe: { ...config.dfe, ...access } }, context.orgId);
    return;
  }
  // Members written after a spread override it; financeiro has no spread, so it replaces the
  // default section whole.
  context.records(ConfigSchema).create(
    {
      ...config,
      nome,
      im: "1187420012",
      vendas: {
        ...vendas,
        caixaPorUsuario: true,
        usaBalanca: true,
        agruparItensIguais: true,
        margemLucroPadrao: 35,
        margemComissao: 3,
        geraComissaoProduto: true,
        impressaoInfoAdicional: "Trocas em até 7 dias, com a nota e a embalagem fechada.",
      },
      dfe: {
        ...config.dfe,
        ...access,
        cnaePrincipal: {
          codigo: "4712100",
          nome: "Comércio varejista de mercadorias em geral, com predominância de alimentos",
        },
        contador: {
          nome: "Otávio Rezende",
          email: "otavio@rezendecontabil.example",
          telefone: "3133310920",
          crc: "MG-084512/O-3",
        },
      },
      financeiro: { avisoVencimentoEmail: true, cashbackDiasCredito: 1, cashbackDiasExpira: 90 },
    },
    context.orgId,
  );
};
export default sample;
export const demoOnly = true;
