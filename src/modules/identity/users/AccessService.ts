/*
 * Describes the list of sign-ins to BaseCrudService: which call loads it, which columns it shows
 * and which filters it offers. Listing is the only call handed over, so no entry is created,
 * changed or deleted through it. The two date filters bound the same moment from below and above.
 */
import { SecurityService } from "#schema/user/security_calls.js";
import type { AccessJson } from "#schema/user/security_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/** The sign-ins to the current company. */
export class AccessService extends BaseCrudService<AccessJson> {
  constructor() {
    super({
      calls: { list: SecurityService.listAccesses },
      entityKey: "access",
      findGridColumns: [
        { name: "datetime", caption: "Data e hora", type: "datetime", width: 170 },
        { name: "userName", caption: "Usuário", width: "*", minWidth: 180 },
        { name: "deviceName", caption: "Dispositivo", width: 200 },
        { name: "ip", caption: "IP", width: 150 },
      ],
      findFilters: [
        { name: "main", label: "Buscar usuário, dispositivo ou IP", type: "textbox" },
        { name: "datetimeGte", label: "A partir de", type: "date" },
        { name: "datetimeLte", label: "Até", type: "date" },
      ],
    });
    this.setRecord();
  }
}
