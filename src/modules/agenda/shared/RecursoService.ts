/*
 * Binds the shared record handling of `BaseService` to agenda resources: calls, field captions,
 * grid columns, search box and the shape of a new record. A resource's type exists both as a
 * number and as a prefixed name, and two converters here lead from either form to the other.
 */
import { ResourceService as calls } from "#schema/agenda/resource/resource_calls.js";
import type { ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type FindFilter, BaseService } from "@/core/services/BaseService";
import { resourceFields } from "./fields";

export const ResourceType = { UNSPECIFIED: 0, PROFESSIONAL: 1, ROOM: 2, EQUIPMENT: 3 } as const;
type ResourceTypeNumber = (typeof ResourceType)[keyof typeof ResourceType];

const resourceTypeLabels: Record<ResourceTypeNumber, string> = {
  0: "Não especificado",
  1: "Profissional",
  2: "Sala",
  3: "Equipamento",
};

/** The kinds of resource that people choose from. */
export const resourceTypeOptions = (
  [ResourceType.PROFESSIONAL, ResourceType.ROOM, ResourceType.EQUIPMENT] as const
).map((value) => ({ value, text: resourceTypeLabels[value] }));

const PREFIX = "RESOURCE_TYPE_";
/**
 * Numbers pass through unchecked. For names the prefix is cut and the rest looked up:
 * "RESOURCE_TYPE_ROOM" becomes "ROOM" and then 2, while null or an unknown name ends as 0.
 */
export function resourceTypeNumber(type: unknown): ResourceTypeNumber {
  if (typeof type === "number") return type as ResourceTypeNumber;
  return ResourceType[String(type ?? "").replace(PREFIX, "") as keyof typeof ResourceType] ?? 0;
}
/**
 * Going through the number first lets it take either form: 2 and "RESOURCE_TYPE_ROOM" both give
 * "RESOURCE_TYPE_ROOM".
 */
export const resourceTypeName = (type: unknown) =>
  `${PREFIX}${(Object.keys(ResourceType) as (keyof typeof ResourceType)[]).find((name) => ResourceType[name] === resourceTypeNumber(type))!}` as const;

/** Professionals, rooms and equipment. */
export class RecursoService extends BaseService<ResourceJson> {
  override calls = calls;
  override entityKey = "resource";
  override filterModule = "agenda.resource";
  override fields = resourceFields;
  override findGridColumns = gridColumns(resourceFields, {
    name: { width: "*" },
    type: { width: 150 },
    personName: { width: 220 },
    scheduleName: { width: 200 },
    inactive: { width: 90 },
  });
  override findFilters: FindFilter[] = [{ name: "main", label: "Buscar nome ou pessoa", type: "textbox" }];

  constructor() {
    super();
    // Field initialisers of a subclass run after `super()` returns, so only from here on are
    // `calls`, `fields` and the rest set.
    this.setRecord();
  }

  override getModel(): ResourceJson {
    return {
      name: "",
      type: "RESOURCE_TYPE_PROFESSIONAL",
      color: "#0891b2",
      inactive: false,
      availability: [],
      exceptions: [],
    };
  }

  override setModel(resource: ResourceJson): void {
    // Missing lists are filled in on the passed object itself; lists that exist stay the same
    // arrays.
    resource.availability ??= [];
    resource.exceptions ??= [];
  }

  /** A colleague has other days off, and earns and hears of his appointments himself. */
  override cloneRecord(): void {
    // The copy has to exist before its members are overwritten; working hours are left as the copy
    // has them.
    super.cloneRecord();
    Object.assign(this.record, { personId: "", personName: "", exceptions: [] });
  }
}
