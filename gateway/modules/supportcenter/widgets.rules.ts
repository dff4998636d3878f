import {
  WidgetConfigSchema,
  WidgetConfigService,
  type WidgetConfigJson,
} from "#schema/supportcenter/widget/widget_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { defaultWidget, widgetCode } from "./shared/widgets.ts";

const { method } = WidgetConfigService;

const withCode = (context: Context, widgetConfig: WidgetConfigJson) => ({
  widgetConfig,
  ...widgetCode(context, widgetConfig.id!),
});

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

/** Without a widget the answer is empty: the first one that is saved becomes the default. */
rule(method.getDefault, (_, context) => {
  const widget = defaultWidget(context);
  return widget ? withCode(context, widget) : {};
});
rule(method.saveDefault, ({ widgetConfig = {} }, context) => {
  check(widgetConfig);
  const widgets = context.records(WidgetConfigSchema);
  const known = defaultWidget(context);
  const record = { ...known, ...widgetConfig, isDefault: true };
  return withCode(context, known ? widgets.update(known.id!, record) : widgets.create({ ...record, id: "" }));
});
