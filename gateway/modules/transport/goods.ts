/** Where the goods of a manifest with one document go, and what they are: the authority wants to know it of loads like that. */
import { CteSchema } from "#schema/cte/cte_pb.js";
import type { MdfeJson, ProdutoPredominanteJson } from "#schema/mdfe/mdfe_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { cepIn, documentsOf, isFullLoad, ncmIn } from "../../../src/modules/transport/shared/authorityRules.ts";
import type { Context } from "../../core/context.ts";
import type { Issuer } from "../nfe/shared/issuer.ts";

/** What the only document on board says, where it is on file. */
function told(context: Context, mdfe: MdfeJson, issuer: Issuer): ProdutoPredominanteJson {
  const { nfes, ctes } = documentsOf(mdfe);
  const [chave, ...others] = [...nfes, ...ctes];
  if (!chave || others.length) return {};
  const lading = context.records(CteSchema).first({ match: { chave } });
  if (lading)
    return {
      cepCarrega: lading.expedidor?.cep || lading.remetente?.cep,
      cepDescarrega: lading.recebedor?.cep || lading.destinatario?.cep,
    };
  const note = context.records(NfeSchema).first({ match: { chave } });
  const items = (note?.produtos ?? []).toSorted((one, other) => Number(other.total ?? 0) - Number(one.total ?? 0));
  const ncm = items[0]?.ncm;
  return note?.tipo === "nfe"
    ? {
        cepCarrega: note.localRetirada?.cep || issuer.cep,
        cepDescarrega: note.localEntrega?.cep || note.pessoa?.endCep,
        ncm,
      }
    : { ncm };
}

/** The manifest with what its only document tells of the goods; what somebody has typed counts first. */
export function withGoods(context: Context, mdfe: MdfeJson, issuer: Issuer): MdfeJson {
  const { produtoPredominante: typed = {} } = mdfe;
  const { cepCarrega, cepDescarrega, ncm } = told(context, mdfe, issuer);
  return {
    ...mdfe,
    produtoPredominante: {
      ...typed,
      cepCarrega: cepIn(typed.cepCarrega) ?? cepIn(cepCarrega),
      cepDescarrega: cepIn(typed.cepDescarrega) ?? cepIn(cepDescarrega),
      ncm: ncmIn(typed.ncm) ?? ncmIn(ncm),
    },
  };
}

export function goodsFaults(mdfe: MdfeJson, issuer: Issuer): (string | false)[] {
  if (!isFullLoad(mdfe, issuer.cnpj)) return [];
  const { cepCarrega, cepDescarrega, ncm } = mdfe.produtoPredominante ?? {};
  return [
    !cepCarrega && "CEP do carregamento não informado, na aba Carga",
    !cepDescarrega && "CEP do descarregamento não informado, na aba Carga",
    documentsOf(mdfe).nfes.length > 0 && !ncm && "NCM do produto predominante não informado",
  ];
}
