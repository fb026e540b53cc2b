import type { PageReport, PageScriptSettings } from '../page-script.ts';

/** Given by the text around this script; the page can't see it. */
declare const shellSettings: PageScriptSettings;

export const settings = shellSettings;

const globals = globalThis as unknown as Record<string, unknown>;
/** Sends a text to the program. The page, which runs later, finds no trace of it. */
export const post = globals[settings.binding] as (text: string) => void;
delete globals[settings.binding];

export const report = (event: PageReport) => post(`e${JSON.stringify(event)}`);

export const isDialog = location.pathname.startsWith(settings.dialogPath);
