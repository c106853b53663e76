import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { OwnFiles, OwnFilesState } from '@/platform/ports';

class KeptFiles extends ChangeNotifier implements OwnFiles {
  private known: OwnFilesState = 'kept';

  get state(): OwnFilesState {
    return this.known;
  }

  /** The worker becomes active when it has every file; one that lacks a file gives up. */
  async keep(): Promise<void> {
    this.show('loading');
    try {
      const registration = await navigator.serviceWorker.register('/service-worker.js');
      const worker = registration.active ?? registration.waiting ?? registration.installing;
      const follow = () => {
        if (worker?.state === 'activated') this.show('kept');
        else if (worker?.state === 'redundant') this.show('incomplete');
      };
      worker?.addEventListener('statechange', follow);
      follow();
    } catch (error) {
      this.show('incomplete');
      logFailure('keep the console for a start without the internet', error);
    }
  }

  private show(state: OwnFilesState): void {
    this.known = state;
    this.notify();
  }
}

/** Of the page's whole life. A page of the development server keeps nothing. */
export const ownFiles = new KeptFiles();

/** From the next start on the console needs no network, and a full disk costs none of its data. */
export function keepOnTablet(): void {
  unawaited(ownFiles.keep(), 'follow the files of the console');
  unawaited(keepData(), 'ask the browser to keep the data');
}

/** The browser says yes as soon as the console is installed, so it is asked at every start. */
async function keepData(): Promise<void> {
  if (!(await navigator.storage.persisted())) await navigator.storage.persist();
}
