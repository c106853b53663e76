/*
 * Starts the page: it polls boards and hubs, creates a card or panel when a serial first appears,
 * and passes each new state to it. Number keys fire the boards, and the server switches and the
 * mail list run their own slower polling.
 */
import '@fontsource/martian-mono/700.css';
import '@fontsource/pt-mono/400.css';
import type { BoardState } from '../boards/control';
import type { HubState } from '../hub/control';
import { BoardCard } from './board-card';
import { HubPanel } from './hub-panel';
import { showMail } from './mail-panel';
import { ask, repeat, world } from './requests';
import { showServer } from './server-panel';

/**
 * The pause between two looks, counted from the end of one to the start of the next, because
 * `repeat` waits for the work.
 */
const LOOK_EVERY_MS = 200;

function find(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no "${id}".`);
  return found;
}

/**
 * Insertion order matters: a card is labelled with its position, and the key handler finds it by
 * that position.
 */
const cards = new Map<string, BoardCard>();

function cardOf({ serial }: BoardState): BoardCard {
  const known = cards.get(serial);
  if (known) return known;
  const card = new BoardCard(serial, cards.size + 1);
  cards.set(serial, card);
  find('boards').append(card.root);
  return card;
}

const panels = new Map<string, HubPanel>();

function panelOf({ serial }: HubState): HubPanel {
  const known = panels.get(serial);
  if (known) return known;
  const panel = new HubPanel(serial);
  panels.set(serial, panel);
  find('hubs').append(panel.root);
  return panel;
}

/**
 * Boards are asked first because each hub panel needs them for its list of weapons. An error in
 * either half shows the trouble notice, and the next complete look hides it.
 */
async function showEquipment(): Promise<void> {
  try {
    const { boards } = await ask<{ boards: readonly BoardState[] }>('boards');
    for (const board of boards) cardOf(board).show(board);
    const { hubs } = await ask<{ hubs: readonly HubState[] }>('hubs');
    for (const hub of hubs) panelOf(hub).show(hub, boards);
    find('trouble').hidden = true;
  } catch {
    find('trouble').hidden = false;
  }
}

// Combinations with Ctrl, Alt or Meta stay with the browser, and in a select the keys pick an
// entry, so neither may fire a weapon.
document.addEventListener('keydown', (event) => {
  if (event.repeat || event.ctrlKey || event.altKey || event.metaKey || event.target instanceof HTMLSelectElement)
    return;
  // Key "2" gives index 1, the second card. "0" gives -1 and a letter gives NaN; both find no
  // card, and nothing happens.
  void [...cards.values()][Number(event.key) - 1]?.pull();
});

find('console').setAttribute('href', world ? `/?world=${encodeURIComponent(world)}` : '/');
repeat(LOOK_EVERY_MS, showEquipment);
showServer(find('server'));
showMail(find('mail'));
