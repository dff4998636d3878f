import { BaseService } from "@/core/services/BaseService";

/** Opens the hub of the connections, with something searched for already. */
export const openHub = (search = ""): void => void new BaseService().router?.push({ path: "/integracoes", query: search ? { busca: search } : {} });
