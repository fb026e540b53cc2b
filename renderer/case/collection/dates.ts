import type { AppLanguage } from '../../../common/state.ts';

const makeFormats = (language: AppLanguage) => {
  // In English the month has its name: 7/3/2025 is one day in London and another in New York.
  const day = { year: 'numeric', month: language === 'en' ? 'short' : 'numeric', day: 'numeric' } as const;
  const hour = language === 'en' ? 'numeric' : '2-digit'; // "4:16 AM", and 04:16
  return {
    day: new Intl.DateTimeFormat(language, day),
    moment: new Intl.DateTimeFormat(language, { ...day, hour, minute: '2-digit' }),
  };
};

// Made once: a list of 500 files would spend more time on making formats than on everything else.
const formats: Readonly<Record<AppLanguage, ReturnType<typeof makeFormats>>> = {
  en: makeFormats('en'),
  'zh-CN': makeFormats('zh-CN'),
};

/** A stored time as the lawyer's own clock and calendar have it. */
export function formatTime(time: string, language: AppLanguage, precision: 'day' | 'moment'): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? time : formats[language][precision].format(date);
}

/** When a day began for the lawyer, as times are stored; before everything while none is chosen. */
export function beginningOf(day = ''): string {
  const midnight = new Date(`${day}T00:00`);
  return Number.isNaN(midnight.getTime()) ? '' : midnight.toISOString();
}
