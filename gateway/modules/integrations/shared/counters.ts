/** Counters of visitors on public pages, such as those of Google Analytics and the Meta Pixel. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { isActiveStatus } from "../../../../src/modules/integrations/shared/integrationEnums.ts";
import type { Context } from "../../../core/context.ts";

/**
 * The counter's id for a public page. Nothing once the company has switched off or deleted each connection with this id: what
 * customers look at and buy is then no longer told to that account.
 */
export function counterOn(context: Context, id = ""): string {
  if (!id) return "";
  const connections = context.records(IntegrationSchema);
  const bears = ({ connectionFieldValues = {} }) => Object.values(connectionFieldValues).includes(id);
  const own = connections.list().filter(bears);
  const isOn = own.length
    ? own.some(({ activationStatus }) => isActiveStatus(activationStatus))
    : !connections.hidden().some(({ data }) => bears(data));
  return isOn ? id : "";
}
