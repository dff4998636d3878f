/** What keeps a company from issuing any note of services, and where it is mended. For client and gateway. */
import type { CidadeSuportadaJson } from "#schema/nfse/service_pb.js";

interface ServiceCompany {
  hasCertificate: boolean;
  cidade?: string;
  cidadeCodigo?: string;
  /** How the city's notes are issued; missing where the system does not serve it. */
  city?: CidadeSuportadaJson | null;
  /** A user name for the company's account at the city hall is stored. */
  hasUser: boolean;
  hasPassword: boolean;
}

export interface Obstacle {
  text: string;
  to: string;
}

const FISCAL = "/configuracoes?aba=fiscal";
const ADDRESS = "/configuracoes?aba=endereco";

export function obstaclesOf(company: ServiceCompany): Obstacle[] {
  const { hasCertificate, cidade, cidadeCodigo, city, hasUser, hasPassword } = company;
  const rows: [isThere: boolean, text: string, to: string][] = [
    [
      !hasCertificate,
      "A empresa ainda não tem um certificado digital A1. Instale-o nas configurações fiscais.",
      FISCAL,
    ],
    [!cidadeCodigo, "A cidade da empresa não está no cadastro dela.", ADDRESS],
    [
      Boolean(cidadeCodigo) && !city,
      `A prefeitura de ${cidade || "sua cidade"} não é atendida pelo sistema nacional da NFS-e.`,
      ADDRESS,
    ],
    [
      Boolean(city?.exigeUsuarioWebservice) && !hasUser,
      "A prefeitura pede um usuário. Informe-o nas configurações da NFS-e.",
      FISCAL,
    ],
    [
      Boolean(city?.exigeSenhaWebservice) && !hasPassword,
      "A prefeitura pede uma senha. Informe-a nas configurações da NFS-e.",
      FISCAL,
    ],
  ];
  return rows.flatMap(([isThere, text, to]) => (isThere ? [{ text, to }] : []));
}
