import type { ConfigJson } from "#schema/config/config_pb.js";
import { useAppStore } from "@/core/stores/app";

/** Brings the saved identity into the session, so that the organisation selector shows the new name at once. */
export function atualizaOrgDoStore(config?: ConfigJson | null): void {
  const store = useAppStore();
  const { currentOrg, infoLogin } = store;
  if (!config || !currentOrg.id) return;
  const identity = { name: config.nome, cpfCnpj: config.cpfCnpj, orgCodinome: config.orgCodinome };
  store.setInfoLogin({
    ...infoLogin,
    orgs: infoLogin.orgs.map((org) => (org.id === currentOrg.id ? { ...org, ...identity } : org)),
  });
  store.setCurrentOrg({ ...currentOrg, ...identity });
}
