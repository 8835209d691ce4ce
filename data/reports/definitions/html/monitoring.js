// What the reports of site monitoring share. A row of theirs is an hour of a day, a day of a week or month, or a month of a year;
// its `date` is its beginning, "2026-03-09 14:00:00". A value that is empty has not been measured.

// A value that the transformation's id in online.xml sets.
function setting(name, missing) {
    var value = globalThis[name];
    return value === undefined ? missing : value == 'true' ? true : value == 'false' ? false : value;
}

function rowCaption() {
    return {day: 'Hour', year: 'Month'}[option('period')] || 'Day';
}

function rowText(date) {
    return format({day: '%d{hh:nn}', year: '%d{mmmm yyyy}'}[option('period')] || '%d{ddd, d mmm yyyy}', date);
}

// The parameters of a link to the same report for that row alone.
function rowLink(report, date) {
    return 'report=' + report + '&report::date=' + date + '&report::period=' + (option('period') == 'year' ? 'month' : 'day');
}

function number(value, pattern) {
    return value === '' ? '' : format('%.{' + (pattern || '#,##0') + '}', String(value));
}

// Up to when the figures go: a report that is kept may have been fetched while its period lasted.
function end() {
    return option('report::created_date').replace('  ', ' ') || utils.Now;
}

// What stands for a missing value; of what was still to come there can be none.
function gap(date) {
    return date > end() ? '' : _('Not monitored');
}

function duration(seconds) {
    if (seconds === '')
        return '';
    var parts = [[Math.floor(seconds / 3600), 'h'], [Math.floor(seconds / 60) % 60, 'min'], [Math.floor(seconds % 60), 'sec']];
    return parts.filter(function(part) { return part[0]; }).map(function(part) { return part[0] + ' ' + _(part[1]); }).join(' ') || '0 ' + _('min');
}

function moment(date) {
    return date && format('%d{d mmm yyyy hh:nn}', date);
}

// 1: the service answered, 0: it didn't.
function stateText(state) {
    return _({0: 'Down', 1: 'OK'}[state] || 'Not checked yet');
}

function stateClass(state) {
    return {0: 'red', 1: 'green_bold'}[state] || '';
}
