import type { Place } from '../folders.ts';
import type { DialogTexts } from '../texts.ts';

export interface MessageSettings {
  message: string;
  detail: string;
  buttons: readonly string[];
}

export interface TextSettings {
  message: string;
  placeholder: string;
  ok: string;
  cancel: string;
}

export interface FileSettings {
  title: string;
  purpose: 'folder' | 'files' | 'save';
  multiple: boolean;
  /** Folders can be chosen beside files. */
  folders: boolean;
  folder: string;
  name: string;
  places: readonly Place[];
  texts: DialogTexts;
}

/** Which dialog the page becomes, and what it shows. */
export type DialogPage =
  | { kind: 'message'; settings: MessageSettings }
  | { kind: 'text'; settings: TextSettings }
  | { kind: 'file'; settings: FileSettings };

/** What the program answers when something is chosen: nothing when that ends the dialog. */
export type Refusal = { problem: string } | { replace: string };
