import { SecurityService } from "#schema/user/security_calls.js";
import type { DeviceJson } from "#schema/user/user_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { getErrorMessage } from "@/core/services/errors";

export interface DeviceRow extends DeviceJson {
  /** In lists of several users, where `id` names device and user: they may share a machine. */
  deviceId?: string;
  displayName: string;
  twoFactorLabel: string;
  statusLabel: string;
  /** Who decided, and when. */
  statusDetail: string;
  authorizedByAdmin: boolean;
  revokedAt?: string;
}

type BadgeColors = Record<"background" | "color", string>;

const colors = (kind: "success" | "warning" | "danger"): BadgeColors => ({
  background: `var(--${kind}-soft)`,
  color: `var(--${kind})`,
});
const neutral: BadgeColors = { background: "var(--surface-sunken)", color: "var(--text-muted)" };

const at = (moment?: string) => formatDatetime(moment, "DD/MM/YYYY HH:mm");

/** A device with the words in which lists speak of it. `decisions` holds that of the current company alone. */
export function toDeviceRow(device: DeviceJson): DeviceRow {
  const [decision = {}] = Object.values(device.decisions ?? {});
  const { authorizedByAdmin = false, authorizedBy, authorizedAt, revokedBy, revokedAt, revokeReason } = decision;
  const base = {
    ...device,
    displayName: device.alias || device.name || "desconhecido",
    twoFactorLabel: device.trusted ? "Confirmado" : "Pede código",
    authorizedByAdmin,
  };
  if (authorizedByAdmin) {
    return { ...base, statusLabel: "Autorizado", statusDetail: `Por ${authorizedBy} em ${at(authorizedAt)}` };
  }
  if (revokedAt) {
    const reason = revokeReason ? `: ${revokeReason}` : "";
    return {
      ...base,
      revokedAt,
      statusLabel: "Revogado",
      statusDetail: `Por ${revokedBy} em ${at(revokedAt)}${reason}`,
    };
  }
  return { ...base, statusLabel: "Sem decisão", statusDetail: "" };
}

/** How an operation on several records ended, one entry each. */
interface BulkResult {
  id: string;
  success: boolean;
  message: string;
}

/** The devices from which the company's users sign in. */
export class DeviceService extends BaseCrudService<DeviceRow> {
  readonly hasHistory = false;

  constructor() {
    super({
      findGridColumns: [
        { name: "displayName", sortBy: "name", caption: "Dispositivo", width: "*" },
        { name: "userName", caption: "Usuário", width: 180 },
        {
          name: "twoFactorLabel",
          sortBy: "trusted",
          caption: "Segundo fator",
          width: 150,
          cellTemplate: "custom-column-two-factor",
        },
        {
          name: "statusLabel",
          caption: "Situação",
          allowSorting: false,
          width: 300,
          cellTemplate: "custom-column-status",
        },
        { name: "lastAccess", caption: "Último acesso", type: "datetime", width: 170 },
      ],
    });
  }

  override async crudList(params: ListParams = {}): Promise<DeviceRow[]> {
    const { devices = [] } = await this.call(SecurityService.listOrgDevices, this.buildListRequest(params));
    return devices.map((device) => ({
      ...toDeviceRow(device),
      deviceId: device.id,
      id: `${device.userId}/${device.id}`,
    }));
  }

  /** The server knows a machine, not the pair that a row stands for. */
  override async crudListByIds(ids: string[]): Promise<DeviceRow[]> {
    return (await this.crudList()).filter(({ id = "" }) => ids.includes(id));
  }

  /** Forgets devices: each comes back as a new one, without its authorisation. */
  deleteMany(rows: DeviceRow[]): Promise<BulkResult[]> {
    return Promise.all(
      rows.map(async ({ id = "", deviceId = id, userId = "" }) => {
        try {
          await this.call(SecurityService.deleteDevice, { deviceId, userId });
          return { id, success: true, message: "" };
        } catch (error) {
          return { id, success: false, message: getErrorMessage(error) };
        }
      }),
    );
  }

  twoFactorColors = ({ trusted }: DeviceRow): BadgeColors => (trusted ? colors("success") : neutral);

  statusColors = ({ authorizedByAdmin, revokedAt }: DeviceRow): BadgeColors =>
    authorizedByAdmin ? colors("success") : revokedAt ? colors("danger") : neutral;
}
