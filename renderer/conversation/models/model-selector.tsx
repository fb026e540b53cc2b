/*
 * Draws the buttons for the model and the thinking level, each of which opens a list in a menu
 * anchored to it. ModelSelector holds which list is open and passes choices up to its caller; the
 * chosen model and level come in as props and aren't kept here. Badge ties a button to its menu,
 * and BadgeMenu handles the arrow keys and gives the focus back on closing. The lists only draw
 * rows and report the one that was picked.
 */
import { useId, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode, type RefObject } from 'react';
import type { RuntimeSnapshot } from '../../../common/runtime.ts';
import { nextRow } from '../../ui/context-menu.tsx';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { useDismiss } from '../../ui/use-dismiss.ts';
import {
  buildModelOptions,
  buildThinkingOptions,
  groupByProvider,
  MODEL_OPTIONS_EMPTY_TITLE,
  type ModelOption,
  type ThinkingOption,
} from '../../settings/models/model-options.ts';

interface ModelSelectorProps {
  runtime: RuntimeSnapshot | undefined;
  provider: string | undefined;
  modelId: string | undefined;
  /**
   * Without a level the second button isn't drawn; with a level but no options it is drawn
   * disabled.
   */
  thinkingLevel: string | undefined;
  disabled?: boolean;
  dropdownPlacement?: 'above' | 'below';
  /** Shows the control also when there is nothing to choose. */
  showEmptyModelControl?: boolean;
  unselectedModelLabel?: string;
  emptyModelLabel?: string;
  emptyModelTitle?: string;
  /** Offered where there is no model to choose. */
  onConnectModel: () => void;
  onSetModel: (provider: string, modelId: string) => void;
  onSetThinking: (level: string) => void;
}

/** Which model answers, and how much it thinks: two quiet buttons with a list each. */
export function ModelSelector(props: ModelSelectorProps) {
  const { runtime, provider, modelId, thinkingLevel, disabled = false, dropdownPlacement = 'above' } = props;
  const { t } = useI18n();
  const { app } = useRequests();
  const control = useRef<HTMLSpanElement>(null);
  // One value for both lists, so opening one closes the other.
  const [open, setOpen] = useState<'models' | 'thinking'>();
  const close = () => setOpen(undefined);
  const toggle = (list: typeof open) => setOpen(open === list ? undefined : list);
  // The lists are drawn inside this span, so the one ref covers the buttons and the open list
  // alike.
  useDismiss([control], close);

  const options = buildModelOptions(runtime);
  const thinkingOptions = buildThinkingOptions(runtime, provider, modelId);
  // Doesn't look at the options: a chosen model that is no longer offered still shows its name on
  // the button.
  const isChosen = provider !== undefined && modelId !== undefined;
  const showsModel = isChosen || options.length > 0 || props.showEmptyModelControl;
  // Has to stay below the hooks, which React needs in the same order on every render.
  if (app.managedModels || (!showsModel && !thinkingLevel)) return null;

  // Distinguishes 'nothing picked yet' from 'nothing to pick'; both fall back to the same words.
  const unchosenLabel =
    options.length > 0 ? (props.unselectedModelLabel ?? 'Choose model') : (props.emptyModelLabel ?? 'Choose model');
  return (
    <span ref={control} className={`model-selector is-${dropdownPlacement}`}>
      {showsModel && (
        <Badge
          label={isChosen ? `${provider}:${modelId}` : t(unchosenLabel)}
          disabled={disabled}
          isOpen={open === 'models'}
          onToggle={() => toggle('models')}
          popup="dialog"
          popupLabel={t('Choose model')}
        >
          <ModelList
            options={options}
            isCurrent={(option) => option.providerId === provider && option.modelId === modelId}
            emptyTitle={props.emptyModelTitle ?? MODEL_OPTIONS_EMPTY_TITLE}
            onConnect={props.onConnectModel}
            onChoose={(option, isCurrent) => {
              // Closes in either case, but picking the current model again sends no change to the
              // caller.
              close();
              if (!isCurrent) props.onSetModel(option.providerId, option.modelId);
            }}
          />
        </Badge>
      )}
      {thinkingLevel && (
        <Badge
          label={thinkingLevel}
          disabled={disabled || thinkingOptions.length === 0}
          isOpen={open === 'thinking'}
          onToggle={() => toggle('thinking')}
          popup="menu"
          popupLabel={t('Thinking Level')}
        >
          <ThinkingList
            options={thinkingOptions}
            current={thinkingLevel}
            onChoose={({ value }) => {
              // As with the models, the current level only closes the list.
              close();
              if (value !== thinkingLevel) props.onSetThinking(value);
            }}
          />
        </Badge>
      )}
    </span>
  );
}

/**
 * Badge makes the anchor's name and the ref for the focus itself, so callers can't pass them.
 */
interface BadgeProps extends Omit<BadgeMenuProps, 'anchorName' | 'returnTo'> {
  label: string;
  disabled: boolean;
  isOpen: boolean;
  onToggle: () => void;
}

function Badge({ label, disabled, isOpen, onToggle, ...menu }: BadgeProps) {
  // Several badges can be on the page at once. The unique id keeps each menu positioned at its own
  // button.
  const anchorName = `--model-badge${useId()}`;
  const button = useRef<HTMLButtonElement>(null);
  return (
    <>
      <button
        ref={button}
        type="button"
        className="button is-quiet is-small model-badge"
        style={{ anchorName }}
        disabled={disabled}
        aria-label={label} // its two parts would be read apart
        aria-haspopup={menu.popup}
        aria-expanded={isOpen}
        onClick={onToggle}
      >
        <ModelName label={label} separator=":" />
      </button>
      {isOpen && !disabled && <BadgeMenu {...menu} anchorName={anchorName} returnTo={button} />}
    </>
  );
}

/** Where there is little room, the provider's name gives way before the model's. */
function ModelName({ label, separator }: { label: string; separator: string }) {
  // Splits at the first separator only: 'lumen:lumen-3' is cut at 5 into 'lumen' and 'lumen-3',
  // and a further colon would stay in the model's part. Without a separator, or with one at the
  // very start, the label is shown whole.
  const at = label.indexOf(separator);
  return (
    <span className="model-name" title={label}>
      {at > 0 && (
        <>
          <span>{label.slice(0, at)}</span>
          <span>{separator}</span>
        </>
      )}
      <span>{at > 0 ? label.slice(at + separator.length) : label}</span>
    </span>
  );
}

interface BadgeMenuProps {
  popup: 'dialog' | 'menu';
  popupLabel: string;
  anchorName: string;
  returnTo: RefObject<HTMLElement | null>;
  children: ReactNode;
}

function BadgeMenu({ popup, popupLabel, anchorName, returnTo, children }: BadgeMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  // A layout effect, because its cleanup runs while the menu is still in the document. The focus
  // returns to the button only if it was inside the menu, so a click on another field keeps its
  // focus.
  useLayoutEffect(() => {
    // Read while the menu is shown, as the refs may already be cleared when the cleanup runs.
    const [element, button] = [menu.current, returnTo.current];
    return () => {
      // Before the menu leaves the page, or the focus would be lost with it.
      if (element?.contains(document.activeElement)) button?.focus();
    };
  }, [returnTo]);
  const handleKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Key presses bubble up from the filter field as well, so the down arrow leads from typing
    // into the rows. Other keys are left alone.
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') moveFocus(event);
  };
  return (
    <div
      ref={menu}
      className="menu"
      role={popup}
      aria-label={popupLabel}
      style={{ positionAnchor: anchorName }}
      onKeyDown={handleKeyDown}
      onWheel={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  );
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // Stops the arrow key from also scrolling the menu or moving the caret in the filter field.
  event.preventDefault();
  // Collected anew on each press, since filtering changes the rows. The filter field isn't a
  // button and so isn't among them; the connect button of an empty list is.
  nextRow([...event.currentTarget.querySelectorAll('button')], event.key)?.focus();
}

interface ModelListProps {
  options: readonly ModelOption[];
  isCurrent: (option: ModelOption) => boolean;
  emptyTitle: string;
  onConnect: () => void;
  onChoose: (option: ModelOption, isCurrent: boolean) => void;
}

function ModelList({ options, isCurrent, emptyTitle, onConnect, onChoose }: ModelListProps) {
  const { t } = useI18n();
  // Lives only as long as the menu is open, so the list is unfiltered whenever it opens again.
  const [filter, setFilter] = useState('');
  const sought = filter.toLowerCase();
  // One matching text is enough, in any case: 'LUMEN' finds a model by its provider's id even if
  // its label lacks the word. An empty filter matches everything.
  const found = options.filter(({ label, modelId, providerId }) =>
    [label, modelId, providerId].some((text) => text.toLowerCase().includes(sought)),
  );
  // Tells a filter without matches from a list that was empty to begin with: the first suggests
  // another filter, the second offers to connect a model.
  const isFilteredOut = options.length > 0 && filter.trim() !== '';
  return (
    <>
      <input
        className="field"
        aria-label={t('Filter models...')}
        placeholder={t('Filter models...')}
        ref={focusWhenShown}
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
        onKeyDown={(event) => {
          const [first] = found;
          // Enter picks the first match without leaving the field; with no match the key keeps its
          // usual effect.
          if (event.key !== 'Enter' || !first) return;
          event.preventDefault();
          onChoose(first, isCurrent(first));
        }}
      />
      {groupByProvider(found).map(({ provider, items }) => (
        <section key={provider} aria-label={provider}>
          <p className="menu-heading">{provider}</p>
          {items.map((option) => {
            // Used for the mark on the row and passed along with the choice, so that the caller
            // needn't compare again.
            const current = isCurrent(option);
            return (
              <button
                key={option.modelId}
                type="button"
                className="menu-row"
                aria-current={current || undefined}
                onClick={() => onChoose(option, current)}
              >
                <ModelName
                  label={option.label
                    .split(' · ')
                    .map((part) => t(part))
                    .join(' · ')}
                  separator=" · "
                />
                {current && <span className="menu-end">{t('active')}</span>}
              </button>
            );
          })}
        </section>
      ))}
      {found.length === 0 && (
        <div className="menu-empty">
          <strong>{t(isFilteredOut ? 'No matching models' : emptyTitle)}</strong>
          {isFilteredOut ? (
            t('Try a different filter.')
          ) : (
            <button type="button" className="button is-small" onClick={onConnect}>
              {t('Connect a model')}
            </button>
          )}
        </div>
      )}
    </>
  );
}

interface ThinkingListProps {
  options: readonly ThinkingOption[];
  current: string;
  onChoose: (option: ThinkingOption) => void;
}

/**
 * The focus starts on the current level, from where the arrow keys move on. If that level isn't
 * among the options, no row takes the focus.
 */
function ThinkingList({ options, current, onChoose }: ThinkingListProps) {
  const { t } = useI18n();
  return (
    <>
      <p className="menu-heading">{t('Thinking Level')}</p>
      {options.map((option) => (
        <button
          key={option.value}
          ref={option.value === current ? focusWhenShown : undefined}
          type="button"
          className="menu-row"
          aria-checked={option.value === current}
          role="menuitemradio"
          onClick={() => onChoose(option)}
        >
          <span className="menu-text">
            <span>{t(option.label)}</span>
            <small>{t(option.description)}</small>
          </span>
        </button>
      ))}
    </>
  );
}

/**
 * Kept outside the components so that it is the same function on every render. React calls a
 * changed ref callback again, and an inline one would pull the focus back each time the list is
 * redrawn. It also gets null when the element goes, hence the optional call.
 */
function focusWhenShown(element: HTMLElement | null): void {
  element?.focus({ preventScroll: true });
}
