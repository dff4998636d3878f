/** Agendas and what is booked in them, whose names are copied to appointments. */
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { bearsName } from "../../core/names.ts";

/** What took place keeps the names of its day. */
const coming = ["EVENT_STATUS_COMPLETED", "EVENT_STATUS_CANCELLED"].map((value) => ({
  fieldName: "status",
  value,
  not: true,
}));
bearsName({ of: ScheduleSchema, by: ResourceSchema, at: "scheduleId", name: "scheduleName", empties: true });
bearsName({ of: ScheduleSchema, by: EventSchema, at: "scheduleId", name: "scheduleName", only: coming });
bearsName({ of: ResourceSchema, by: EventSchema, at: "resources[*].resourceId", name: "resourceName", only: coming });
bearsName({ of: ServicoSchema, by: EventSchema, at: "serviceId", name: "serviceName", only: coming });
