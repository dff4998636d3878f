import type { ConfigJson } from "#schema/config/config_pb.js";
import { NfseService as calls } from "#schema/nfse/service_calls.js";
import type { ServicoSemCodigoJson } from "#schema/nfse/service_pb.js";
import type { ReadinessOptions } from "@/modules/tax/shared/readiness";
import { NfseService } from "./NfseService";
import { NfseServicoService } from "./NfseServicoService";

export interface ServiceNoteTerms {
  options: ReadinessOptions;
  /** The first services without a code of their own. */
  semCodigo: ServicoSemCodigoJson[];
  /** The company's usual code, as the catalogue names it. */
  codigoPadrao: string;
}

/** What cannot be looked up is left out. */
async function orNothing<Answer>(look: Promise<Answer>, text: string): Promise<Answer | undefined> {
  try {
    return await look;
  } catch (failure) {
    console.error(text, failure);
    return undefined;
  }
}

/** What the company's city asks for, and which services have no code of their own. */
export async function serviceNoteTerms({ endCidadeCodigo, dfe }: ConfigJson): Promise<ServiceNoteTerms> {
  const service = new NfseService();
  const usual = dfe?.nfseConfig?.servicoPadrao?.codigoServicoId;
  const [city, uncoded, entries] = await Promise.all([
    orNothing(service.verificaCidadeSuportada(endCidadeCodigo), "Falha ao consultar a prefeitura:"),
    orNothing(service.call(calls.getServicosSemCodigo, {}), "Falha ao consultar os serviços:"),
    usual
      ? orNothing(
          new NfseServicoService().crudListByIds([usual]),
          "Falha ao consultar o código de serviço padrão na tabela:",
        )
      : undefined,
  ]);
  const [entry] = entries ?? [];
  return {
    options: {
      provedor: city?.provedor ?? (city === null && endCidadeCodigo ? "nao_suportado" : undefined),
      exigeUsuario: Boolean(city?.exigeUsuarioWebservice),
      exigeSenha: Boolean(city?.exigeSenhaWebservice),
      servicosSemCodigo: uncoded?.quantidade ?? 0,
    },
    semCodigo: uncoded?.servicos ?? [],
    codigoPadrao: entry ? `${entry.codigo} ${entry.nome}` : "",
  };
}
