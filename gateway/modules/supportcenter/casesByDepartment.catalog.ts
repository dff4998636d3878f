/*
 * Builds the catalog for the AtendimentosPorDepartamento report with the helper reportCatalog.
 */
import { reportCatalog } from "./reportCatalog.ts";

export default reportCatalog("AtendimentosPorDepartamento");
