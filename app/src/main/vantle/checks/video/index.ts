/**
 * Leads a film job through its roles (director, build, independent critic) and checks each stage itself, instead of taking
 * the agent's word for it: the plan before anything is built, the finished film before it counts.
 */

import { join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { messageOf } from '../../host/errors';
import type { CheckHost, SentPrompt, TurnChecksFactory, TurnVerdict } from '../../host/options';
import { askedPerson, isAnswer, isTool, onlyPlans, readJob, toolsOf } from '../gates/job';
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
  FINISHED_FILM,
  fixNote,
  HANDOVER,
  MAX_FIX_LOOPS,
  overrunNote,
  planGivenUp,
  planNote,
  qaGivenUp,
  SETUP_NOTE,
  stagesNote,
} from './notes';
import { pinnedPlan, planProblems, readPlan, type VideoPlan } from './plan';
import { logRun, writeSummary } from './report';
import { makesVideo, uncostedSpends } from './request';
import { createFilmSkills } from './skills';

type Role = 'director' | 'compositor' | 'critic' | 'done' | 'escalated';

/** Minutes. */
const BUDGET: Partial<Record<Role, number>> = { director: 15, compositor: 60, critic: 10 };
const MOST_NUDGES = 4;
/** The skill that opens every film job; who loads it is about to make a film, in whatever language it was asked for. */
const DIRECTOR_SKILL = 'video-director';

interface VideoJob {
  readonly chat: string;
  readonly folder: string;
  role: Role;
  roleAt: number;
  /** Films written before belong to an earlier job. */
  since: number;
  /** Fix rounds of the current gate. */
  loops: number;
  /** The budget's warning was sent in this role. */
  overrun: boolean;
  /** The chat's own model, and the one it runs on now. */
  maker: string;
  current: string;
  /** The last film that was judged, or would have been with the tools for it. */
  judged: { file: string; signature: string; unmeasured?: boolean } | null;
  /** Since the person's last message. */
  nudges: number;
  /** Rounds for the skill's stages, in the whole job. */
  stageLoops: number;
  /** The check of a turn's end that runs now. */
  check: { stop: AbortController; done: Promise<unknown> } | null;
}

/** What the agent did in the turns since the person's last message. */
interface Done {
  asked: boolean;
  /** Since the last message of any kind, it did more than read and plan. */
  worked: boolean;
  /** Paid operations whose cost it had not looked up. */
  spends: string[];
  costs: string;
}

export type VideoNeeds = Omit<JudgeNeeds, 'host'>;

export function createVideo(needs: VideoNeeds): TurnChecksFactory {
  return (host: CheckHost) => {
    const jobs = new Map<string, VideoJob>();
    /** What came with the latest message of chats without a film job. */
    const choices = new Map<string, Pick<SentPrompt, 'model' | 'brand'>>();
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
    const isFinished = ({ judged }: VideoJob) => !!judged && holds(judged.file) && signatureOf(judged.file) === judged.signature;

    function openJob(chat: string, folder: string, role: Role, model: string | null): VideoJob {
      const now = host.now();
      const maker = model ?? host.settings().model;
      const job: VideoJob = {
        ...{ chat, folder, role, roleAt: now, since: now, loops: 0, overrun: false, maker, current: maker },
        ...{ judged: null, nudges: 0, stageLoops: 0, check: null },
      };
      jobs.set(chat, job);
      log(job, `video job: role ${role}`);
      return job;
    }

    function reopen(job: VideoJob, role: Role, model: string | null): void {
      Object.assign(job, { loops: 0, nudges: 0, ...(model && { maker: model, current: model }) });
      if (job.role === 'done') job.since = host.now();
      setRole(job, role, 'new message');
    }

    /** What the agent is told when its part of the job begins. */
    async function begin({ chat, folder, model, brand }: Pick<SentPrompt, 'chat' | 'model' | 'brand'> & { folder: string }): Promise<string> {
      const plan = readPlan(folder);
      const role = problemsOf(folder, plan).length === 0 ? 'compositor' : 'director';
      const skill = skills.governing(plan);
      if (skill) host.prepareSkill(chat, skill.skill);
      const known = jobs.get(chat);
      if (known) reopen(known, role, model);
      const job = known ?? openJob(chat, folder, role, model);
      const next = role === 'director' ? directorModel(host.models(), job.maker) : job.maker;
      if (next !== job.current) log(job, `${role} model ${next}`);
      await switchModel(job, next);

      const rules = skills.rules();
      return [
        isFinished(job) ? FINISHED_FILM : '',
        rules && `Video rules:\n${rules}`,
        role === 'director' ? DIRECTOR_ROLE : buildRole(skill?.skill ?? null, skill?.manifest.storage?.work ?? 'work'),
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

    async function doneIn(chat: string): Promise<Done | null> {
      const { messages } = await readJob((before) => host.history(chat, before));
      // In plan mode the agent may not write the plan's file; the person decides when it goes on.
      if (!messages || onlyPlans(messages)) return null;
      const latest = messages.slice(messages.findLastIndex((message) => !isAnswer(message)) + 1);
      const spends = uncostedSpends(toolsOf(messages).map(({ tool }) => tool));
      return {
        asked: askedPerson(messages),
        worked: toolsOf(latest).some((part) => !isTool(part, 'read', 'glob', 'grep', 'list', 'todo_update', 'question', 'ask_user')),
        spends,
        costs: spends.length > 0 ? costNote(spends) : '',
      };
    }

    async function checkPlan(job: VideoJob, plan: VideoPlan | null, { asked, costs }: Done): Promise<string> {
      const problems = problemsOf(job.folder, plan);
      if (problems.length === 0) {
        log(job, 'GATE 4 passed (plan checked by the app)');
        await switchModel(job, job.maker);
        setRole(job, 'compositor', 'handover');
        job.loops = 0;
        return [HANDOVER, costs].filter(Boolean).join('\n');
      }
      // Their answer comes with the next message.
      if (asked) return '';
      if (job.loops >= MAX_FIX_LOOPS) {
        setRole(job, 'escalated', `plan gate failed ${MAX_FIX_LOOPS} times`);
        await switchModel(job, job.maker);
        return planGivenUp(problems);
      }
      job.loops += 1;
      log(job, `GATE 4 failed (round ${job.loops}): ${problems.length} problem(s)`);
      return planNote(problems);
    }

    /** The film that is there is the one that was judged last, and the plan names no other. */
    function isJudged(job: VideoJob, plan: VideoPlan | null): boolean {
      const { final } = record(plan?.delivery);
      return isFinished(job) && (!final || fileIn(job.folder, final) === job.judged?.file);
    }

    function nudge(job: VideoJob, plan: VideoPlan | null, film: string | null, { asked, worked, costs }: Done): string {
      if (asked) return '';
      if (film || isJudged(job, plan) || worked || job.nudges >= MOST_NUDGES) return costs;
      job.nudges += 1;
      log(job, `build nudge ${job.nudges}: turn ended without build work`);
      return [costs, BUILD_NUDGE].filter(Boolean).join('\n');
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

    async function judgeFilm(job: VideoJob, plan: VideoPlan | null, film: string, costs: string, signal: AbortSignal): Promise<string> {
      const before = { role: job.role, roleAt: job.roleAt, overrun: job.overrun };
      setRole(job, 'critic', `final video ${shown(job.folder, film)}`);
      const verdict = await judge({ folder: job.folder, plan, file: film, maker: job.maker }, signal).catch((error) => {
        // Not judged after all: the next end of a turn tries again.
        Object.assign(job, before, { judged: null });
        throw error;
      });
      if (verdict === 'no tools') {
        job.judged = { ...job.judged!, unmeasured: true };
        setRole(job, 'escalated', 'video tools missing');
        host.needTool(job.chat, 'video');
        return SETUP_NOTE;
      }
      if (verdict.pass) {
        setRole(job, 'done', `GATE 9 passed: cues ${verdict.cuesYes}/${verdict.cuesTotal}, rubric ${verdict.total}/50`);
        return '';
      }
      if (verdict.unseen) {
        setRole(job, 'escalated', 'qa_check passed, but no independent critic could look at the film');
        return '';
      }
      if (job.loops >= MAX_FIX_LOOPS) {
        setRole(job, 'escalated', `QA failed after ${MAX_FIX_LOOPS} rounds`);
        return qaGivenUp(verdict);
      }
      job.loops += 1;
      setRole(job, 'compositor', `QA failed, fix round ${job.loops}`);
      return [fixNote(job.loops, verdict), costs].filter(Boolean).join('\n');
    }

    async function checkTurn(job: VideoJob, signal: AbortSignal): Promise<string> {
      const done = await doneIn(job.chat);
      if (!done) return '';
      const plan = readPlan(job.folder);
      if (done.costs) log(job, `cost gate: ${done.spends.join(', ')} without simulate_cost`);
      if (job.role === 'director') return checkPlan(job, plan, done);
      const film = finalVideo(job.folder, plan, job.since);
      const signature = film && signatureOf(film);
      const canMeasure = job.judged?.unmeasured && needs.tools.pythonBin();
      if (!film || !signature || (signature === job.judged?.signature && !canMeasure)) return nudge(job, plan, film, done);
      job.nudges = 0;
      const open = checkStages(job, plan);
      if (open) return open;
      job.judged = { file: film, signature };
      return judgeFilm(job, plan, film, done.costs, signal);
    }

    async function check(job: VideoJob): Promise<TurnVerdict> {
      const stop = new AbortController();
      const running = checkTurn(job, stop.signal).catch((error) => {
        host.log(`video gate skipped: ${messageOf(error)}`);
        return '';
      });
      job.check = { stop, done: running };
      const note = await running;
      job.check = null;
      return note ? { note } : {};
    }

    /** The person waits for this film no more, or wants something else first. */
    async function stopCheck(job: VideoJob | undefined): Promise<void> {
      job?.check?.stop.abort();
      await job?.check?.done;
    }

    async function openInTurn(chat: string): Promise<void> {
      const folder = await host.folder(chat);
      if (!folder || jobs.has(chat)) return;
      const text = await begin({ chat, folder, model: null, ...choices.get(chat) });
      if (host.isBusy(chat)) await host.steer(chat, text);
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
        if (job) return watchBudget(job);
        if (event.type !== 'turn.part' || event.data.part.kind !== 'tool') return;
        const { tool, status, input } = event.data.part;
        if (tool !== 'skill' || status !== 'completed' || (input.name ?? input.skill) !== DIRECTOR_SKILL) return;
        void openInTurn(chat).catch((error) => host.log(`video job: ${messageOf(error)}`));
      },
      async prepare({ chat, text, folder, files, mode, model, brand }) {
        if (!folder) return '';
        const job = jobs.get(chat);
        await stopCheck(job);
        const isVideo = mode.primary === 'video' || mode.temporary === 'video';
        if (job || (isVideo && makesVideo(text, { chosen: mode.source === 'chosen' && mode.primary === 'video', files }))) {
          return begin({ chat, folder, model, brand });
        }
        choices.set(chat, { model, brand });
        return '';
      },
      async completed(chat) {
        const job = jobs.get(chat);
        if (!job) return undefined;
        // Where a film is made, its own gates judge the turn and no others.
        const isOver = job.role === 'done' || job.role === 'escalated';
        return isOver || job.check || host.isBusy(chat) ? {} : check(job);
      },
      broken: (chat) => void stopCheck(jobs.get(chat)),
      toolReady(chat, kit) {
        const job = jobs.get(chat);
        // The film that could not be judged is judged when the next turn ends.
        if (kit === 'video' && job?.role === 'escalated') Object.assign(job, { role: 'compositor', judged: null, loops: 0 });
      },
    };
  };
}
