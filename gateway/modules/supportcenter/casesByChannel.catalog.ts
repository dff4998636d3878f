/*
 * Builds the catalog for the AtendimentosPorCanal report with the helper reportCatalog.
 */
import { reportCatalog } from "./reportCatalog.ts";

export default reportCatalog("AtendimentosPorCanal");
