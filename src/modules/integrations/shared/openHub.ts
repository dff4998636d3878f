import type { CategoryName } from "./integrationEnums";
import { BaseService } from "@/core/services/BaseService";

/** Opens the hub of the connections, with the providers of one kind. */
export const openHub = (category: CategoryName): void =>
  void new BaseService().router?.push({ path: "/integracoes", query: { categoria: category } });
