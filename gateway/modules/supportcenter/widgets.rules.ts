/*
 * Registers the rules for the chat widgets of a site. Reads and writes of one widget return it
 * with its code from widgetCode, and writes pass through check first. One widget is the default:
 * saveDefault moves that mark from the others to the saved one in a single transaction, and
 * getDefault reads it.
 */
import {
  WidgetConfigSchema,
  WidgetConfigService,
  type WidgetConfigJson,
} from "#schema/supportcenter/widget/widget_pb.js";
import { wholeBesideColleagues } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { restoresOneDefault } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { defaultWidget, widgetCode } from "./shared/widgets.ts";

const { method } = WidgetConfigService;

restoresOneDefault(WidgetConfigSchema, "isDefault");

/**
 * Needs a widget that is already stored, since the code is made from its id.
 */
const withCode = (context: Context, widgetConfig: WidgetConfigJson) => ({
  widgetConfig,
  ...widgetCode(context, widgetConfig.id!),
});

/**
 * Missing members pass, so a partial update is accepted. A colour needs six hexadecimal digits:
 * #1A2b3c passes and #fff doesn't.
 */
function check({ color = "", greeting }: WidgetConfigJson = {}): void {
  if (color && !/^#[\da-f]{6}$/i.test(color))
    throw invalid("Escolha uma cor válida para o chat.", "widgetConfig.color");
  if (greeting && greeting.length > 500) throw invalid("A saudação tem até 500 letras.", "widgetConfig.greeting");
}

rule(method.get, (request, context, generic) => withCode(context, generic(request).widgetConfig!));
rule(method.create, (request, context, generic) => {
  check(request.widgetConfig);
  return withCode(context, generic(request).widgetConfig!);
});
rule(method.update, (request, context, generic) => {
  check(request.widgetConfig);
  return withCode(context, generic(request).widgetConfig!);
});

/** The default widget; empty if there is none, since the first one that is saved becomes it. */
rule(method.getDefault, (_, context) => {
  const widget = defaultWidget(context);
  return widget ? withCode(context, widget) : {};
});
/** Save the widget that the page shows, even if another one is the default by now, and keep members that colleagues have changed. */
rule(method.saveDefault, ({ widgetConfig = {} }, context) => {
  check(widgetConfig);
  const widgets = context.records(WidgetConfigSchema);
  // For a widget without an id, these are all the present defaults.
  const others = widgets.list({ match: { isDefault: true } }).filter(({ id }) => id !== widgetConfig.id);
  // A new widget becomes the default only if there is none yet; otherwise it is saved beside the
  // present one.
  if (!widgetConfig.id) return withCode(context, widgets.create({ ...widgetConfig, isDefault: others.length === 0 }));
  const stored = widgets.get(widgetConfig.id);
  const sent = wholeBesideColleagues(context, WidgetConfigSchema, widgetConfig as JsonObject);
  // The old defaults lose the mark together with the saved widget gaining it, so a failure halfway
  // can't leave the company without a default.
  return context.transaction(() => {
    for (const other of others) widgets.update(other.id!, { ...other, isDefault: false });
    return withCode(context, widgets.update(stored.id!, { ...stored, ...sent, isDefault: true }));
  });
});
