/** What the portal's settings name. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ReportSchema } from "#schema/report/report_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { emptiedWith } from "../../core/names.ts";

// Links two portal settings to the services and the report they name. The paths must match the
// field names in the config.
emptiedWith({ of: ServicoSchema, by: ConfigSchema, at: "portalSettings.contractServiceIds" });
emptiedWith({ of: ReportSchema, by: ConfigSchema, at: "portalSettings.authorizationReportId" });
