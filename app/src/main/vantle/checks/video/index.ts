/**
 * Leads a film job through its roles (director, build, independent critic) and checks each stage itself, instead of taking
 * the agent's word for it: the plan before anything is built, the finished film before it counts.
 */

import { statSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { StepLine, ToolPart } from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';
import { messageOf } from '../../host/errors';
import type { CheckHost, SentPrompt, TurnChecksFactory, TurnVerdict } from '../../host/options';
import { askedPerson, fileOf, isAnswer, isTool, isWriting, onlyPlans, readJob, toolsOf } from '../gates/job';
import { brandNote } from './brands';
import { connectorLine } from './connectors';
import { fileIn, finalVideo, holds, shown, signatureOf } from './evidence';
import { createJudge, type JudgeNeeds } from './judge';
import { directorModel } from './models';
import {
  BUILD_NUDGE,
  buildRole,
  costNote,
  DIRECTOR_ROLE,
  EARLIER_PLAN,
  FILM_AT_HAND,
  fixNote,
  HANDOVER,
  MAX_FIX_LOOPS,
  OPTIONAL_CHECK,
  overrunNote,
  planGivenUp,
  planNote,
  qaGivenUp,
  SETUP_NOTE,
  stagesNote,
} from './notes';
import { filmIn, PLAN, pinnedPlan, planProblems, readPlan, type VideoPlan } from './plan';
import { logRun, writeSummary } from './report';
import { createFilmSkills } from './skills';
import { uncostedSpends } from './spends';
import { toMend } from './verdict';

type Role = 'director' | 'compositor' | 'critic' | 'done' | 'escalated';

/** Minutes. */
const BUDGET: Partial<Record<Role, number>> = { director: 15, compositor: 60, critic: 10 };
const MOST_NUDGES = 4;
/** Turns without a single step, one after the other: the agent has its reasons. */
const MOST_IDLE = 3;
/** The skill that opens every film job. */
const DIRECTOR_SKILL = 'video-director';

interface VideoJob {
  readonly chat: string;
  readonly folder: string;
  role: Role;
  roleAt: number;
  /** Films written before belong to an earlier job. */
  since: number;
  /** The agent has taken the film up since the person's last message. */
  isOpen: boolean;
  /** Notes in a row that the agent did nothing upon. */
  idle: number;
  /** Fix rounds of the current gate. */
  loops: number;
  /** The budget's warning was sent in this role. */
  overrun: boolean;
  /** The chat's own model, and the one it runs on now. */
  maker: string;
  current: string;
  /** The film of the plan that was settled last, or that lay there before: only another one is new. */
  planned: string;
  /** What the last check found, until the person is told. */
  found: Pick<Extract<StepLine, { kind: 'film' }>, 'faults' | 'more'> | null;
  /** The last film that was judged, or would have been with the tools for it. */
  judged: { file: string; signature: string; unmeasured?: boolean; failed?: boolean } | null;
  /** Since the person's last message. */
  nudges: number;
  /** Rounds for the skill's stages, in the whole job. */
  stageLoops: number;
  /** The check of a turn's end that runs now. */
  check: { stop: AbortController; done: Promise<unknown> } | null;
}

const isOver = ({ role }: VideoJob) => role === 'done' || role === 'escalated';

const loadsSkill = ({ tool, status, input }: ToolPart) => tool === 'skill' && status === 'completed' && (input.name ?? input.skill) === DIRECTOR_SKILL;
const writesPlan = (part: ToolPart) => part.status === 'completed' && isWriting(part) && fileOf(part) === basename(PLAN);

/** What the agent did in the turns since the person's last message. */
interface Done {
  asked: boolean;
  /** Since the last message of any kind, it took no step at all. */
  idled: boolean;
  /** Since the last message of any kind, it did more than read and plan. */
  worked: boolean;
  /** The model that did it. */
  maker: string;
  /** Paid operations whose cost it had not looked up. */
  spends: string[];
  costs: string;
}

export type VideoNeeds = Omit<JudgeNeeds, 'host'>;

export function createVideo(needs: VideoNeeds): TurnChecksFactory {
  return (host: CheckHost) => {
    const jobs = new Map<string, VideoJob>();
    /** What came with the latest message of each chat, and when it did. */
    const latest = new Map<string, Pick<SentPrompt, 'model' | 'brand'> & { at: number }>();
    /** Chats whose agent has read the film skill in this turn, with that step. */
    const loaded = new Map<string, string>();
    /** Jobs that open while the agent works on. */
    const opening = new Map<string, Promise<void>>();
    const skills = createFilmSkills(needs.resourcesDir, () => host.settings().skillsRoot, host.now);
    const judge = createJudge({ ...needs, host });
    const log = ({ folder }: VideoJob, text: string) => logRun(folder, text, host.now());

    function setRole(job: VideoJob, role: Role, reason = ''): void {
      if (job.role === role) return;
      const time = BUDGET[job.role] ? ` after ${Math.round((host.now() - job.roleAt) / 60_000)} min` : '';
      log(job, `${job.role} -> ${role}${time}${reason && ` (${reason})`}`);
      Object.assign(job, { role, roleAt: host.now(), overrun: false });
      if (role === 'done') writeSummary(job.folder, 'PASS', job.loops, host.now());
      if (role === 'escalated') writeSummary(job.folder, `escalated: ${reason}`, job.loops, host.now());
    }

    async function switchModel(job: VideoJob, model: string): Promise<void> {
      if (!model || model === job.current) return;
      job.current = model;
      // The job goes on with the model that the chat has.
      await host.setModel(job.chat, model).catch(() => {});
    }

    const problemsOf = (folder: string, plan: VideoPlan | null) => [...planProblems(plan), ...skills.openStages(folder, plan, 'plan')];
    const messageAt = (chat: string) => latest.get(chat)?.at ?? host.now();
    /** The agent has written the plan since the person's last message. */
    const hasPlanned = (chat: string, folder: string) => (statSync(join(folder, PLAN), { throwIfNoEntry: false })?.mtimeMs ?? 0) >= messageAt(chat);
    const isFinished = ({ judged }: VideoJob) => !!judged && holds(judged.file) && signatureOf(judged.file) === judged.signature;

    function openJob(chat: string, folder: string, role: Role, model: string | null): VideoJob {
      const now = host.now();
      const maker = model ?? host.settings().model;
      const job: VideoJob = {
        ...{ chat, folder, role, roleAt: now, since: messageAt(chat), loops: 0, overrun: false, maker, current: maker },
        ...{ planned: hasPlanned(chat, folder) ? '' : filmIn(readPlan(folder)), found: null },
        ...{ judged: null, nudges: 0, stageLoops: 0, check: null, isOpen: true, idle: 0 },
      };
      jobs.set(chat, job);
      log(job, `video job: role ${role}`);
      return job;
    }

    function reopen(job: VideoJob, role: Role, model: string | null): void {
      Object.assign(job, { isOpen: true, loops: 0, nudges: 0, idle: 0, ...(model && { maker: model, current: model }) });
      if (job.role === 'done') job.since = messageAt(job.chat);
      setRole(job, role, 'new message');
    }

    /** What the agent is told when its part of the job begins. */
    async function begin({ chat, folder, model, brand }: Pick<SentPrompt, 'chat' | 'model' | 'brand'> & { folder: string }): Promise<string> {
      const plan = readPlan(folder);
      const isReady = problemsOf(folder, plan).length === 0;
      const known = jobs.get(chat);
      // A plan counts for the job that wrote it, until its film is there.
      const isUnderWay = known && !isOver(known) && !known.judged;
      const isOwn = isUnderWay ? known.role !== 'director' || filmIn(plan) !== known.planned : hasPlanned(chat, folder);
      const role = isReady && isOwn ? 'compositor' : 'director';
      const skill = skills.governing(plan);
      if (skill) host.prepareSkill(chat, skill.skill);
      if (known) reopen(known, role, model);
      const job = known ?? openJob(chat, folder, role, model);
      const next = role === 'director' ? directorModel(host.models(), job.maker) : job.maker;
      if (next !== job.current) log(job, `${role} model ${next}`);
      await switchModel(job, next);

      const rules = skills.rules();
      return [
        rules && `Video rules:\n${rules}`,
        role === 'director' ? DIRECTOR_ROLE : buildRole(skill?.skill ?? null, skill?.manifest.storage?.work ?? 'work'),
        isReady && !isOwn && EARLIER_PLAN,
        commandsLine(),
        await connectorLine(host, folder),
        brandNote(folder, brand),
        pinnedPlan(plan, role),
      ]
        .filter(Boolean)
        .join('\n\n');
    }

    /**
     * The scripts of the skills as commands that run on the application's own programs. The agent could not call those
     * itself: its search path lacks them, and their real places may lie outside of what its chat may touch.
     */
    function commandsLine(): string {
      const { tools, resourcesDir } = needs;
      const python = tools.pythonBin();
      if (!python) return '';
      tools.installShims(python, { film: join(resourcesDir, 'skills', 'video-shotcraft', 'scripts', 'film.py'), videotools: tools.videotoolsScript });
      const commands = ['film', 'videotools'].map((name) => `\`${name}\` is "${join(tools.shimDir, name)}"`);
      return `Commands of the video skills on this computer: ${commands.join(', ')}.`;
    }

    async function doneIn({ chat, current }: VideoJob): Promise<Done | null> {
      const { messages } = await readJob((before) => host.history(chat, before));
      // In plan mode the agent may not write the plan's file; the person decides when it goes on.
      if (!messages || onlyPlans(messages)) return null;
      const turn = messages.slice(messages.findLastIndex((message) => !isAnswer(message)) + 1);
      const spends = uncostedSpends(toolsOf(messages).map(({ tool }) => tool));
      return {
        maker: current,
        asked: askedPerson(messages),
        idled: !toolsOf(turn).length,
        worked: toolsOf(turn).some((part) => !isTool(part, 'read', 'glob', 'grep', 'list', 'more_tools', 'todo_update', 'question', 'ask_user')),
        spends,
        costs: spends.length > 0 ? costNote(spends) : '',
      };
    }

    /** A film that the person's last message brought is the one it was about: those from before are done with. */
    function filmOf(job: VideoJob, plan: VideoPlan | null): string | null {
      const at = messageAt(job.chat);
      const film = finalVideo(job.folder, plan, at);
      if (film) job.since = at;
      return film ?? finalVideo(job.folder, plan, job.since);
    }

    /** Looks and words are no work on a film. */
    function worksOnFilm(job: VideoJob, plan: VideoPlan | null, { spends }: Done): boolean {
      const film = filmOf(job, plan);
      const isNew = !!film && signatureOf(film) !== job.judged?.signature;
      const isWaiting = !!job.judged?.unmeasured && !!needs.tools.pythonBin();
      return isNew || isWaiting || hasPlanned(job.chat, job.folder) || spends.length > 0;
    }

    async function checkPlan(job: VideoJob, plan: VideoPlan | null, { asked, costs }: Done): Promise<TurnVerdict> {
      // Their answer comes with the next message.
      if (asked) return {};
      const problems = problemsOf(job.folder, plan);
      if (problems.length === 0) {
        // Who changes the plan again and again while building is told to go on only so often.
        if (job.role !== 'director' && ++job.nudges > MOST_NUDGES) return {};
        // Films from before are of another plan.
        Object.assign(job, { planned: filmIn(plan), since: messageAt(job.chat), judged: null });
        log(job, 'GATE 4 passed (plan checked by the app)');
        await switchModel(job, job.maker);
        setRole(job, 'compositor', 'handover');
        job.loops = 0;
        return { note: [HANDOVER, costs].filter(Boolean).join('\n') };
      }
      if (job.loops >= MAX_FIX_LOOPS) {
        setRole(job, 'escalated', `plan gate failed ${MAX_FIX_LOOPS} times`);
        await switchModel(job, job.maker);
        return { note: planGivenUp(problems) };
      }
      job.loops += 1;
      log(job, `GATE 4 failed (round ${job.loops}): ${problems.length} problem(s)`);
      setRole(job, 'director', 'another plan');
      return { note: planNote(problems) };
    }

    /** The film that is there is the one that was judged last, and the plan names no other. */
    function isJudged(job: VideoJob, plan: VideoPlan | null): boolean {
      const { final } = record(plan?.delivery);
      return isFinished(job) && (!final || fileIn(job.folder, final) === job.judged?.file);
    }

    function nudge(job: VideoJob, plan: VideoPlan | null, film: string | null, { asked, worked, costs }: Done): TurnVerdict {
      if (asked) return {};
      if (film || isJudged(job, plan) || worked || job.nudges >= MOST_NUDGES) return costs ? { note: costs } : {};
      job.nudges += 1;
      log(job, `build nudge ${job.nudges}: turn ended without build work`);
      return { note: [costs, BUILD_NUDGE].filter(Boolean).join('\n') };
    }

    function checkStages(job: VideoJob, plan: VideoPlan | null): string {
      const problems = skills.openStages(job.folder, plan, 'delivery');
      if (problems.length === 0) return '';
      if (job.stageLoops >= MAX_FIX_LOOPS) {
        log(job, `reel gate: still open after ${MAX_FIX_LOOPS} rounds, judging anyway: ${problems.join('; ')}`);
        return '';
      }
      job.stageLoops += 1;
      log(job, `reel gate (round ${job.stageLoops}): ${problems.length} stage(s) open`);
      return stagesNote(skills.governing(plan)?.skill ?? 'video', problems);
    }

    async function judgeFilm(job: VideoJob, plan: VideoPlan | null, film: string, { maker, costs }: Done, signal: AbortSignal): Promise<TurnVerdict> {
      const before = { role: job.role, roleAt: job.roleAt, overrun: job.overrun };
      await switchModel(job, job.maker);
      setRole(job, 'critic', `final video ${shown(job.folder, film)}`);
      const verdict = await judge({ folder: job.folder, plan, file: film, since: job.since, maker }, signal).catch((error) => {
        // Not judged after all: the next end of a turn tries again.
        Object.assign(job, before, { judged: null });
        throw error;
      });
      if (verdict === 'no tools') {
        job.judged = { ...job.judged!, unmeasured: true };
        setRole(job, 'escalated', 'video tools missing');
        host.needTool(job.chat, 'video', OPTIONAL_CHECK);
        return { note: SETUP_NOTE };
      }
      job.planned = filmIn(plan);
      job.found = verdict.pass || verdict.unseen ? null : { faults: verdict.faults, more: toMend(verdict).length - verdict.faults.length };
      if (verdict.pass) {
        setRole(job, 'done', `GATE 9 passed: cues ${verdict.cuesYes}/${verdict.cuesTotal}, rubric ${verdict.total}/50`);
        return {};
      }
      if (verdict.unseen) {
        setRole(job, 'escalated', 'qa_check passed, but no independent critic could look at the film');
        return {};
      }
      job.judged = { ...job.judged!, failed: true };
      if (job.loops >= MAX_FIX_LOOPS) {
        setRole(job, 'escalated', `QA failed after ${MAX_FIX_LOOPS} rounds`);
        return { note: qaGivenUp(verdict) };
      }
      job.loops += 1;
      setRole(job, 'compositor', `QA failed, fix round ${job.loops}`);
      return { note: [fixNote(job.loops, verdict), costs].filter(Boolean).join('\n') };
    }

    /** Undefined where the turn was about something else. */
    async function checkTurn(job: VideoJob, signal: AbortSignal): Promise<TurnVerdict | undefined> {
      const done = await doneIn(job);
      if (!done) return {};
      const plan = readPlan(job.folder);
      // A film that was asked for needs its plan, whatever else the agent did instead. Mere words may be a question, or a refusal.
      const isPlanned = problemsOf(job.folder, plan).length === 0;
      const lacksPlan = job.isOpen && job.role === 'director' && !isPlanned && !done.idled;
      if (!lacksPlan && !worksOnFilm(job, plan, done)) return undefined;
      if (!job.isOpen) await begin({ chat: job.chat, folder: job.folder, model: null, ...latest.get(job.chat) });
      if (isOver(job)) return {};
      job.idle = done.idled ? job.idle + 1 : 0;
      if (job.idle >= MOST_IDLE) return {};
      if (done.costs) log(job, `cost gate: ${done.spends.join(', ')} without simulate_cost`);
      const isReplanned = filmIn(plan) !== job.planned;
      // A film that was there when another one was planned is not it.
      const film = isReplanned ? finalVideo(job.folder, plan, Math.max(job.since, messageAt(job.chat))) : filmOf(job, plan);
      const signature = film && signatureOf(film);
      // What was wrong may have been beside the film: its plan, its notes.
      const isOpen = (job.judged?.unmeasured && needs.tools.pythonBin()) || (job.judged?.failed && done.worked);
      const isToJudge = signature && (signature !== job.judged?.signature || isOpen);
      if (isPlanned ? isReplanned && !isToJudge : isReplanned || job.role === 'director') return checkPlan(job, plan, done);
      if (job.role === 'director') {
        setRole(job, 'compositor', 'goes on with the planned film');
        await switchModel(job, job.maker);
      }
      if (!film || !signature || !isToJudge) return nudge(job, plan, film, done);
      job.nudges = 0;
      const open = checkStages(job, plan);
      if (open) return { note: open };
      job.judged = { file: film, signature };
      return judgeFilm(job, plan, film, done, signal);
    }

    async function check(job: VideoJob): Promise<TurnVerdict | undefined> {
      const stop = new AbortController();
      const running = checkTurn(job, stop.signal).catch((error): TurnVerdict => {
        host.log(`video gate skipped: ${messageOf(error)}`);
        return {};
      });
      job.check = { stop, done: running };
      const verdict = await running;
      job.check = null;
      if (!verdict?.note) tell(job);
      if (!verdict) await switchModel(job, job.maker);
      return verdict;
    }

    /** The agent may have praised the film all the same. */
    function tell(job: VideoJob): void {
      if (job.found && isFinished(job)) host.note(job.chat, { kind: 'film', file: shown(job.folder, job.judged!.file), ...job.found });
      job.found = null;
    }

    /** The person waits for this film no more, or wants something else first. */
    async function stopCheck(job: VideoJob | undefined): Promise<void> {
      job?.check?.stop.abort();
      await job?.check?.done;
    }

    async function openInTurn(chat: string): Promise<void> {
      const folder = await host.folder(chat);
      if (!folder || jobs.get(chat)?.isOpen) return;
      const text = await begin({ chat, folder, model: null, ...latest.get(chat) });
      if (host.isBusy(chat)) await host.steer(chat, text);
    }

    function open(chat: string): void {
      if (opening.has(chat)) return;
      const opened = openInTurn(chat)
        .catch((error) => host.log(`video job: ${messageOf(error)}`))
        .finally(() => opening.delete(chat));
      opening.set(chat, opened);
    }

    function watchBudget(job: VideoJob): void {
      const minutes = BUDGET[job.role];
      if (!minutes || job.overrun || !host.isBusy(job.chat) || host.now() - job.roleAt < 2 * minutes * 60_000) return;
      job.overrun = true;
      log(job, `${job.role} passed twice its ${minutes}-minute budget`);
      const { role } = job;
      const switched = role === 'compositor' ? switchModel(job, directorModel(host.models(), job.maker)) : Promise.resolve();
      // The stage goes on without the note.
      void switched.then(() => host.steer(job.chat, overrunNote(role, minutes))).catch(() => {});
    }

    return {
      observe(event) {
        if (!event.sessionId) return;
        const chat = host.rootOf(event.sessionId);
        const job = jobs.get(chat);
        if (job?.isOpen) watchBudget(job);
        else if (event.type === 'turn.part' && event.data.part.kind === 'tool') {
          const { part } = event.data;
          // Having read the skill the agent may still ask or decline; with its next step it begins.
          if (loadsSkill(part)) loaded.set(chat, part.id);
          else if (writesPlan(part) || (loaded.has(chat) && loaded.get(chat) !== part.id && !isTool(part, 'question', 'ask_user'))) open(chat);
        }
      },
      async prepare({ chat, folder, mode, model, brand }) {
        if (!folder) return '';
        const job = jobs.get(chat);
        await stopCheck(job);
        // A word in the middle of a turn belongs to the work that is under way.
        const isNew = !host.isBusy(chat);
        if (isNew) loaded.delete(chat);
        latest.set(chat, { model, brand, at: isNew ? host.now() : messageAt(chat) });
        if (job && isNew) job.isOpen = false;
        if (mode === 'video') return begin({ chat, folder, model, brand });
        return job && !isOver(job) ? `${FILM_AT_HAND}\n${pinnedPlan(readPlan(folder), job.role)}` : '';
      },
      async completed(chat) {
        await opening.get(chat);
        const job = jobs.get(chat);
        if (!job) return undefined;
        return job.check || host.isBusy(chat) ? {} : check(job);
      },
      broken(chat) {
        const job = jobs.get(chat);
        if (job) void stopCheck(job).then(() => tell(job));
      },
      toolReady(chat, kit) {
        const job = jobs.get(chat);
        // The film that could not be judged is judged when the next turn ends.
        if (kit === 'video' && job?.role === 'escalated') Object.assign(job, { role: 'compositor', judged: null, loops: 0 });
      },
    };
  };
}
